; Samples of adjacent elements of a buffer are merged at the first of them:
; here src[i + 3], i + 1, i + 2 and, on one path only, i + 4. Slot 1 is a list. Slot 2
; has the same values in structures of eight, whose index is the first coordinate.
; RUN: run-shader --head=%heads/compute.ll %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --chip=0x07020000 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --chip=0x06060000 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --options=-robv-disable %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE

; CHECK:      dst[0] = 332
; CHECK-NEXT: dst[1] = 448
; CHECK-NEXT: dst[63] = 7392
; CHECK-NEXT: dst[64] = 332
; CHECK-NEXT: dst[127] = 7392

; CODE-COUNT-2: isam
; CODE-NOT: isam
; CODE: end

define void @main() {
  %item = call i32 @item()
  %i = and i32 %item, 63
  %i3 = add i32 %i, 3
  %i1 = add i32 %i, 1
  %i2 = add i32 %i, 2
  %a = call float @list(i32 %i3)
  %b = call float @list(i32 %i1)
  %c = call float @list(i32 %i2)
  %a100 = fmul float %a, 100.0
  %c10 = fmul float %c, 10.0
  %bc = fadd float %b, %c10
  %abc = fadd float %bc, %a100
  %e = call float @structures(i32 0, i32 5)
  %f = call float @structures(i32 0, i32 6)
  %ef = fadd float %e, %f
  %whole = fptosi float %c to i32
  %odd = trunc i32 %whole to i1
  br i1 %odd, label %more, label %end

more:
  %i4 = add i32 %i, 4
  %d = call float @list(i32 %i4)
  br label %end

end:
  %x = phi float [ 0.0, %0 ], [ %d, %more ]
  %abcd = fadd float %abc, %x
  %sum = fadd float %abcd, %ef
  call void @result(float %sum)
  ret void
}

define internal float @list(i32 %i) alwaysinline {
  %x = call <4 x float> @llvm.kgpu.isample.v4f32.v2i32.i32.i32(i32 20, i32 -1, i32 -1, <2 x i32> <i32 1, i32 0>, i32 0, i32 %i, i32 0)
  %x0 = extractelement <4 x float> %x, i32 0
  ret float %x0
}

define internal float @structures(i32 %n, i32 %i) alwaysinline {
  %n0 = insertelement <2 x i32> undef, i32 %n, i32 0
  %ni = insertelement <2 x i32> %n0, i32 %i, i32 1
  %x = call <4 x float> @llvm.kgpu.isample.v4f32.v2i32.v2i32.i32(i32 40, i32 -1, i32 -1, <2 x i32> <i32 2, i32 0>, i32 0, <2 x i32> %ni, i32 0)
  %x0 = extractelement <4 x float> %x, i32 0
  ret float %x0
}

declare <4 x float> @llvm.kgpu.isample.v4f32.v2i32.i32.i32(i32, i32, i32, <2 x i32>, i32, i32, i32)
declare <4 x float> @llvm.kgpu.isample.v4f32.v2i32.v2i32.i32(i32, i32, i32, <2 x i32>, i32, <2 x i32>, i32)
