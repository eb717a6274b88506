; An initial texture read chooses the level of detail as the sample does: here the second one,
; which is green.
; RUN: %pixel %s | FileCheck %s
; RUN: %pixel --set=82=1 %s | FileCheck %s
; CHECK: GGGGGGG.

define void @main() {
  %uv = call <2 x float> @coordinates()
  %texel = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 33, i32 2, i32 4, <2 x i32> <i32 5, i32 5>, i32 0, <2 x float> %uv, i32 0)
  call void @result(<4 x float> %texel)
  ret void
}
