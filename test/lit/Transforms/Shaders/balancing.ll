; Both the texture unit and the memory unit can read images that aren't written. If a shader only
; samples, one read moves to the memory unit. If that has more work already, the read remains.
; RUN: kclc-opt -run=LowerHighLevelIntrinsics %s | FileCheck %s --check-prefix=HINT
; RUN: kclc-opt -run=LowerHighLevelIntrinsics,IntrBalance %s | FileCheck %s
; RUN: kclc-opt -run=LowerHighLevelIntrinsics,IntrBalance -disableIBUniformISAM=0 %s | FileCheck %s --check-prefix=ALL
; RUN: kclc-opt -disableIB -run=LowerHighLevelIntrinsics,IntrBalance %s | FileCheck %s --check-prefix=HINT
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@image = external constant i8
@other = external constant i8

; HINT:     @samples(
; HINT:     call <4 x float> @llvm.kgpu.isample{{.*}}, !kgpu.balance.candidate [[HINT:![0-9]+]]
; HINT:     @loads(
; HINT:     call <4 x float> @llvm.kgpu.isample{{.*}}, !kgpu.balance.candidate [[HINT]]
; HINT-DAG: !kgpu.has.balance.candidate
; HINT-DAG: [[HINT]] = !{i32 2, i32 0}

; CHECK-LABEL: @samples(
; CHECK-NOT:   isample
; CHECK:       call <4 x float> @llvm.kgpu.load.uav.v4f32.v2i32(i32 33816593, i32 -1, i32 5, <2 x i32> %at)
define <4 x float> @samples(<2 x i32> %at, <2 x float> %uv) {
  %x = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %y = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> %uv, i32 0)
  %sum = fadd <4 x float> %x, %y
  ret <4 x float> %sum
}

; CHECK-LABEL: @loads(
; CHECK:       call <4 x float> @llvm.kgpu.isample
define <4 x float> @loads(<2 x i32> %at, <4 x float> addrspace(1)* %p) {
  %x = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %y = load <4 x float>, <4 x float> addrspace(1)* %p
  %sum = fadd <4 x float> %x, %y
  ret <4 x float> %sum
}

; All pixels read the same texel.
; CHECK-LABEL: @shared(
; CHECK:       call <4 x float> @llvm.kgpu.isample
; ALL-LABEL:   @shared(
; ALL-NOT:     isample
; ALL:         ret
define <4 x float> @shared(<2 x float> %uv) {
  %x = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> <i32 1, i32 2>, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %y = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> %uv, i32 0)
  %sum = fadd <4 x float> %x, %y
  ret <4 x float> %sum
}

declare <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8*, <2 x i32>, i32, <2 x i32>, i32, i32)
declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)

!kgpu.symbols.const = !{!0}
!0 = !{i8* @image, i32 15, i32 4, i64 5, i32 4}
!kgpu.read.only.image = !{!1}
!1 = !{i8* @image}
