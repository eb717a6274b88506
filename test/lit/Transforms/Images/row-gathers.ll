; Merges reads of four adjacent texels of a row into a gather, whatever the order of the reads and
; the form of their coordinates. Here, it begins one texel to the left of the first read.
; RUN: kclc-opt -run=LowerHighLevelIntrinsics,instcombine %s | FileCheck %s
; RUN: sed "/aux.sampler/d" %s | kclc-opt -run=LowerHighLevelIntrinsics | FileCheck %s --check-prefix=ALONE
; The texels may not be adjacent:
; RUN: sed "s/^  %%x3 = .*/%%x3 = or i32 %%x, 1/" %s | kclc-opt -run=LowerHighLevelIntrinsics | FileCheck %s --check-prefix=ALONE
; RUN: sed "s/^  %%x3 = .*/%%n = add i32 %%x, 1\n%%x3 = and i32 %%n, 255/" %s | kclc-opt -run=LowerHighLevelIntrinsics | FileCheck %s --check-prefix=ALONE
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@image = external constant i8

; CHECK-LABEL: @row(
; CHECK:     [[LEFT:%.*]] = add i32 %x, -1
; CHECK:     sitofp i32 [[LEFT]] to float
; CHECK:     [[T:%.*]] = call <4 x float> @llvm.kgpu.gather.4x.v4f32.v2f32.i32(i32 4210721, i32 -1, i32 3, <2 x i32> <i32 5, i32 9>, i32 2, <2 x float>
; CHECK-DAG: [[T1:%.*]] = extractelement <4 x float> [[T]], i64 1
; CHECK-DAG: [[T3:%.*]] = extractelement <4 x float> [[T]], i64 3
; CHECK:     fsub float [[T1]], [[T3]]
; CHECK-NOT: isample
; CHECK:     ret
define float @row(i32 %x, i32 %y) {
  %c0 = insertelement <2 x i32> undef, i32 %x, i32 0
  %at0 = insertelement <2 x i32> %c0, i32 %y, i32 1
  %x1 = add i32 %x, 2
  %c1 = insertelement <2 x i32> undef, i32 %x1, i32 0
  %at1 = insertelement <2 x i32> %c1, i32 %y, i32 1
  %x2 = sub i32 %x, 1
  %c2 = insertelement <2 x i32> undef, i32 %x2, i32 0
  %at2 = insertelement <2 x i32> %c2, i32 %y, i32 1
  %x3 = add i32 %x2, 2
  %c3 = insertelement <2 x i32> undef, i32 %x3, i32 0
  %at3 = insertelement <2 x i32> %c3, i32 %y, i32 1
  %t0 = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at0, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %t1 = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at1, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %t2 = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at2, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %t3 = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at3, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %b0 = extractelement <4 x float> %t0, i32 2
  %b1 = extractelement <4 x float> %t1, i32 2
  %b2 = extractelement <4 x float> %t2, i32 2
  %b3 = extractelement <4 x float> %t3, i32 2
  %d = fsub float %b0, %b1
  %e = fsub float %b2, %b3
  %r = fmul float %d, %e
  ret float %r
}

; Reads in both arms of a branch are merged before it.
; CHECK-LABEL: @arms(
; CHECK:     gather.4x
; CHECK:     br i1 %c
; CHECK-NOT: isample
; CHECK:     ret
define float @arms(i32 %x, i32 %y, i1 %c) {
  %c0 = insertelement <2 x i32> undef, i32 %x, i32 0
  %at0 = insertelement <2 x i32> %c0, i32 %y, i32 1
  br i1 %c, label %a, label %b

a:
  %t0 = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at0, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %x1 = add i32 %x, 1
  %c1 = insertelement <2 x i32> %at0, i32 %x1, i32 0
  %t1 = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %c1, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %b0 = extractelement <4 x float> %t0, i32 2
  %b1 = extractelement <4 x float> %t1, i32 2
  %d = fsub float %b0, %b1
  br label %end

b:
  %x2 = add i32 %x, 2
  %c2 = insertelement <2 x i32> %at0, i32 %x2, i32 0
  %t2 = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %c2, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %x3 = add i32 %x, 3
  %c3 = insertelement <2 x i32> %at0, i32 %x3, i32 0
  %t3 = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %c3, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %b2 = extractelement <4 x float> %t2, i32 2
  %b3 = extractelement <4 x float> %t3, i32 2
  %e = fmul float %b2, %b3
  br label %end

end:
  %r = phi float [ %d, %a ], [ %e, %b ]
  ret float %r
}

; Not merged: the last texel is in another row.
; CHECK-LABEL: @corner(
; CHECK-COUNT-4: isample
define float @corner(<2 x i32> %at) {
  %at1 = add <2 x i32> %at, <i32 1, i32 0>
  %at2 = add <2 x i32> %at, <i32 2, i32 0>
  %at3 = add <2 x i32> %at, <i32 3, i32 1>
  %t0 = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %t1 = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at1, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %t2 = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at2, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %t3 = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at3, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %s = fadd <4 x float> %t0, %t1
  %t = fadd <4 x float> %t2, %t3
  %u = fadd <4 x float> %s, %t
  %r = extractelement <4 x float> %u, i32 0
  ret float %r
}

; Not merged: one of the results is used in half precision.
; CHECK-LABEL: @widths(
; CHECK-COUNT-4: isample
define float @widths(i32 %x, i32 %y) {
  %c0 = insertelement <2 x i32> undef, i32 %x, i32 0
  %at0 = insertelement <2 x i32> %c0, i32 %y, i32 1
  %x1 = add i32 %x, 2
  %c1 = insertelement <2 x i32> undef, i32 %x1, i32 0
  %at1 = insertelement <2 x i32> %c1, i32 %y, i32 1
  %x2 = sub i32 %x, 1
  %c2 = insertelement <2 x i32> undef, i32 %x2, i32 0
  %at2 = insertelement <2 x i32> %c2, i32 %y, i32 1
  %x3 = add i32 %x2, 2
  %c3 = insertelement <2 x i32> undef, i32 %x3, i32 0
  %at3 = insertelement <2 x i32> %c3, i32 %y, i32 1
  %t0 = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at0, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %t1 = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at1, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %t2 = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at2, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %t3 = call <4 x half> @llvm.kgpu.image.load.v4f16.p0i8.v2i32(i8* @image, <2 x i32> %at3, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %b0 = extractelement <4 x float> %t0, i32 2
  %b1 = extractelement <4 x float> %t1, i32 2
  %b2 = extractelement <4 x float> %t2, i32 2
  %b3.half = extractelement <4 x half> %t3, i32 2
  %b3 = fpext half %b3.half to float
  %d = fsub float %b0, %b1
  %e = fsub float %b2, %b3
  %r = fmul float %d, %e
  ret float %r
}

; CHECK: !kgpu.has.image.vectorization.via.gather4x
; ALONE-NOT: gather

declare <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8*, <2 x i32>, i32, <2 x i32>, i32, i32)
declare <4 x half> @llvm.kgpu.image.load.v4f16.p0i8.v2i32(i8*, <2 x i32>, i32, <2 x i32>, i32, i32)

!kgpu.symbols.const = !{!0}
!0 = !{i8* @image, i32 15, i32 4, i64 5, i32 4}
!kgpu.read.only.image = !{!1}
!1 = !{i8* @image}
!kgpu.aux.sampler.info = !{!2, !3}
!2 = !{i32 3}
!3 = !{i32 9}
