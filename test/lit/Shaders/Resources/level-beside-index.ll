; The level of detail is in a constant register, which a sample can read through an alias.
; But some chips ignore aliases between a move to the address register and its last use, where
; the sample would fill the wait. The last level is the texel 20: dst[i] = 20 + (i & 15).
; RUN: %compute --set=44=1 %s | FileCheck %s

; CHECK:      dst[0] = 20
; CHECK-NEXT: dst[1] = 21
; CHECK-NEXT: dst[63] = 35
; CHECK-NEXT: dst[64] = 20

define void @main() {
  %i = call i32 @item()
  %row = and i32 %i, 15
  %word = call <1 x float> @llvm.kgpu.scalar.ldc.v1f32(i32 0, i32 -1, i32 0, i32 %row, i32 0, i32 64)
  %x = extractelement <1 x float> %word, i32 0
  %u = uitofp i32 %row to float
  %at = insertelement <2 x float> zeroinitializer, float %u, i32 0
  %level = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %bits = bitcast float %level to i32
  %texel = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> <i32 54, i32 0>, i32 2, <2 x float> %at, i32 %bits)
  %t = extractelement <4 x float> %texel, i32 0
  %sum = fadd float %t, %x
  call void @result(float %sum)
  ret void
}

declare <1 x float> @llvm.kgpu.scalar.ldc.v1f32(i32, i32, i32, i32, i32, i32)
declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
!kgpu_no_base_pointers = !{}
