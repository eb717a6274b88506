; Coordinates in half precision, with a bias and a level as the bits of a float. The
; picture is the same as with full precision.
; RUN: %pixel %s | FileCheck %s
; CHECK:      GGBBWWW.
; CHECK-NEXT: GGBBWW..

define void @main() {
  %uvf = call <2 x float> @coordinates()
  %x = extractelement <2 x float> %uvf, i32 0
  %uv = fptrunc <2 x float> %uvf to <2 x half>
  %plain = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f16.i32(i32 33, i32 2, i32 4, <2 x i32> <i32 5, i32 5>, i32 0, <2 x half> %uv, i32 0)
  %biased = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f16.i32(i32 33, i32 2, i32 4, <2 x i32> <i32 5, i32 5>, i32 1, <2 x half> %uv, i32 1065353216)
  %last = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f16.i32(i32 33, i32 2, i32 4, <2 x i32> <i32 5, i32 5>, i32 2, <2 x half> %uv, i32 1077936128)
  %in.2 = fcmp olt float %x, 1.125
  %b = select i1 %in.2, <4 x float> %biased, <4 x float> %last
  %in.1 = fcmp olt float %x, 0.5625
  %a = select i1 %in.1, <4 x float> %plain, <4 x float> %b
  call void @result(<4 x float> %a)
  ret void
}
declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f16.i32(i32, i32, i32, <2 x i32>, i32, <2 x half>, i32)
