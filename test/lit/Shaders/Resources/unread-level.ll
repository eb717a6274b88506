; A level of detail without a use, which only the last passes find. The shader writes no
; colour.
; RUN: %pixel %s | FileCheck %s

; CHECK: xxxxxxx.

define void @main() {
  %level = call float @llvm.kgpu.texture.getlod.f32.v2f32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, <2 x float> <float 0.25, float 0.5>)
  %scaled = fmul float %level, 4.0
  %n = fptosi float %scaled to i32
  %low = and i32 %n, 63
  %whole = uitofp i32 %low to float
  %dx = call float @llvm.kgpu.dsx.f32(float %whole)
  %more = fadd float %dx, 64.0
  %n2 = fptosi float %more to i32
  %low2 = and i32 %n2, 63
  %whole2 = uitofp i32 %low2 to float
  %vector = insertelement <3 x float> undef, float %whole2, i32 2
  %dy = call <3 x float> @llvm.kgpu.dsy.v3f32(<3 x float> %vector)
  %first = extractelement <3 x float> %dy, i32 0
  %unread = fadd float %first, 64.0
  ret void
}

declare float @llvm.kgpu.texture.getlod.f32.v2f32(i32, i32, i32, <2 x i32>, <2 x float>)
declare float @llvm.kgpu.dsx.f32(float)
declare <3 x float> @llvm.kgpu.dsy.v3f32(<3 x float>)
