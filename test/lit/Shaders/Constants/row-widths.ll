; A row that is read in two widths: the wider read needs components that the other one
; doesn't return. dst[i] = src[8] + src[11].
; RUN: %compute %s | FileCheck %s
; CHECK:      dst[0] = 19
; CHECK-NEXT: dst[1] = 19

define void @main() {
  %words = call <2 x i32> @llvm.kgpu.ldc.v2i32(i32 0, i32 -1, i32 0, i32 2, i32 0, i32 1024)
  %floats = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 2, i32 0, i32 1024)
  %bits = extractelement <2 x i32> %words, i32 0
  %x = bitcast i32 %bits to float
  %y = extractelement <4 x float> %floats, i32 3
  %sum = fadd float %x, %y
  call void @result(float %sum)
  ret void
}
declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
declare <2 x i32> @llvm.kgpu.ldc.v2i32(i32, i32, i32, i32, i32, i32)
