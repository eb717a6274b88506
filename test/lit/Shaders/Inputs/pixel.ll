; The common part of the pixel shaders for run-shader: texture coordinates from the
; vertex shader, one colour, and helper functions.
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

; Shader type 1, language 15.
@__kstr_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>
@ij = external constant <2 x float>
@uv = external constant <2 x float>
@color = external global <4 x float>

; Returns the texture coordinates.
define internal <2 x float> @coordinates() alwaysinline {
  %ij = call <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>* @ij, i32 0, i32 2)
  ; Operands: interpolated (0: flat), slot (4 * location + component), unused, barycentric
  ; coordinates.
  %u = call float @llvm.kgpu.interp.f32(i32 2, i32 4, i32 0, <2 x float> %ij)
  %v = call float @llvm.kgpu.interp.f32(i32 2, i32 5, i32 0, <2 x float> %ij)
  %uv0 = insertelement <2 x float> undef, float %u, i32 0
  %uv1 = insertelement <2 x float> %uv0, float %v, i32 1
  ret <2 x float> %uv1
}

; Returns the texel of slot 0 at these coordinates.
define internal <4 x float> @texel(<2 x float> %uv) alwaysinline {
  ; Operands: attributes (two dimensions), no bindless bases, texture and sampler slot.
  %texel = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> %uv, i32 0)
  ret <4 x float> %texel
}

; Sets the colour of the pixel.
define internal void @result(<4 x float> %color) alwaysinline {
  call void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @color, <4 x float> %color, i32 0, i32 4)
  ret void
}

; Operands: the global, first component, number of components.
declare <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>*, i32, i32)
declare float @llvm.kgpu.interp.f32(i32, i32, i32, <2 x float>)
declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare void @llvm.kgpu.kill(i1)
declare void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>*, <4 x float>, i32, i32)

!kgpu.symbols.input = !{!1000, !1001}
!kgpu.symbols.output = !{!1002}
; Category 4: a built-in input in registers; 35 + 256 * 9, barycentric
; coordinates with perspective at the pixel's centre.
!1000 = !{<2 x float>* @ij, i32 4, i32 2, i64 0, i32 2339}
; Category 9: a varying that is only interpolated, at location 1; bits 53 to 56 are its
; mode, 2.
!1001 = !{<2 x float>* @uv, i32 9, i32 2, i64 18014398509481988, i32 35}
; Category 5, 36 + 256 * 32: the colour of render target 0.
!1002 = !{<4 x float>* @color, i32 5, i32 4, i64 0, i32 8228}
