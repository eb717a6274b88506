; A texture with several levels: the finest one is red, followed by green, blue and
; white. Its texels are smaller than half a pixel, so a plain sample reads the second
; level. Columns: a plain sample, one with a bias of 1, one from level 3, and whether
; the query returns the right level.
; RUN: %pixel %s | FileCheck %s

; CHECK: GGBBWWR.

define void @main() {
  %uv = call <2 x float> @coordinates()
  %x = extractelement <2 x float> %uv, i32 0
  %plain = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 33, i32 2, i32 4, <2 x i32> <i32 5, i32 5>, i32 0, <2 x float> %uv, i32 0)
  %biased = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 33, i32 2, i32 4, <2 x i32> <i32 5, i32 5>, i32 1, <2 x float> %uv, i32 1065353216)
  %last = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 33, i32 2, i32 4, <2 x i32> <i32 5, i32 5>, i32 2, <2 x float> %uv, i32 1077936128)
  %level = call float @llvm.kgpu.texture.getlod.f32.v2f32(i32 33, i32 2, i32 4, <2 x i32> <i32 5, i32 5>, <2 x float> %uv)
  ; Between 1 and 1.25.
  %above = fcmp ogt float %level, 1.0
  %below = fcmp olt float %level, 1.25
  %is.right = and i1 %above, %below
  %yes = select i1 %is.right, <4 x float> <float 1.0, float 0.0, float 0.0, float 1.0>, <4 x float> zeroinitializer
  %in.3 = fcmp olt float %x, 1.625
  %c = select i1 %in.3, <4 x float> %last, <4 x float> %yes
  %in.2 = fcmp olt float %x, 1.125
  %b = select i1 %in.2, <4 x float> %biased, <4 x float> %c
  %in.1 = fcmp olt float %x, 0.5625
  %a = select i1 %in.1, <4 x float> %plain, <4 x float> %b
  call void @result(<4 x float> %a)
  ret void
}

declare float @llvm.kgpu.texture.getlod.f32.v2f32(i32, i32, i32, <2 x i32>, <2 x float>)
