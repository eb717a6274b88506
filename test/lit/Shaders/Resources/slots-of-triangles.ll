; The slot of a buffer depends on the triangle's first vertex, or on its input at a
; constant position. A wave may contain pixels of several triangles, so the slot isn't
; uniform (mode 2).
; RUN: run-shader --assembly --head=%heads/pixel.ll %s | FileCheck %s
; CHECK-COUNT-2: ldib{{.*}}.mode2
; CHECK-NOT:     ldib

define void @main() {
  %first = call float @llvm.kgpu.eval.pulled(i32 4, float 0.0, float 0.0)
  %x = call float @read(float %first)
  %inside = call float @llvm.kgpu.interpAt.p0i8(i32 5, float 0.25, float 0.25, i8* null)
  %y = call float @read(float %inside)
  %color0 = insertelement <4 x float> zeroinitializer, float %x, i32 0
  %color = insertelement <4 x float> %color0, float %y, i32 1
  call void @result(<4 x float> %color)
  ret void
}

define internal float @read(float %number) alwaysinline {
  %slot = fptosi float %number to i32
  %word = call <1 x float> @llvm.kgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 %slot, i32 3)
  %x = extractelement <1 x float> %word, i32 0
  ret float %x
}

declare float @llvm.kgpu.eval.pulled(i32, float, float)
declare float @llvm.kgpu.interpAt.p0i8(i32, float, float, i8*)
declare <1 x float> @llvm.kgpu.load.uav.v1f32.i32(i32, i32, i32, i32)
