; A vertex shader for triangles in perspective: w is 1, 2 and 1.5. The varying at location 1
; is the position before the division by w, in the order x, y, w.
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 0, i32 15, i32 0, i32 0>
@in_position = external constant <4 x float>
@in_uv = external constant <2 x float>
@xyw = external global <4 x float>
@position = external global <4 x float>

define void @main() {
  %x = call float @llvm.kgpu.global.fget.reg.f32.p0v4f32(<4 x float>* @in_position, i32 0, i32 1)
  %double.y = call float @llvm.kgpu.global.fget.reg.f32.p0v4f32(<4 x float>* @in_position, i32 1, i32 1)
  %u = call float @llvm.kgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @in_uv, i32 0, i32 1)
  %v = call float @llvm.kgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @in_uv, i32 1, i32 1)
  %y = fmul float %double.y, 0.5
  %a = fmul float %u, 0.5
  %b = fmul float %v, 0.25
  %ab = fadd float %a, %b
  %w = fadd float %ab, 1.0
  %xw = fmul float %x, %w
  %yw = fmul float %y, %w
  %p0 = insertelement <4 x float> zeroinitializer, float %xw, i32 0
  %p1 = insertelement <4 x float> %p0, float %yw, i32 1
  %varying = insertelement <4 x float> %p1, float %w, i32 2
  %position = insertelement <4 x float> %p1, float %w, i32 3
  call void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @xyw, <4 x float> %varying, i32 0, i32 4)
  call void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @position, <4 x float> %position, i32 0, i32 4)
  ret void
}

declare float @llvm.kgpu.global.fget.reg.f32.p0v2f32(<2 x float>*, i32, i32)
declare float @llvm.kgpu.global.fget.reg.f32.p0v4f32(<4 x float>*, i32, i32)
declare void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>*, <4 x float>, i32, i32)

!kgpu.symbols.input = !{!0, !1}
!kgpu.symbols.output = !{!2, !3}
!0 = !{<4 x float>* @in_position, i32 2, i32 4, i64 0, i32 36}
!1 = !{<2 x float>* @in_uv, i32 2, i32 2, i64 4, i32 35}
!2 = !{<4 x float>* @xyw, i32 3, i32 4, i64 4, i32 36}
!3 = !{<4 x float>* @position, i32 5, i32 4, i64 0, i32 38948}
