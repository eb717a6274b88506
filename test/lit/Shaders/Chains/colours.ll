; Interpolates the colours of a triangle's vertices: black, red and green here.
; RUN: run-shader --every-generation %S/../Stages/vertex.ll %s | FileCheck %s
; CHECK:      00RRRRR.
; CHECK-NEXT: 00RRRR..
; CHECK-NEXT: GGYYYY..

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>
@ij = external constant <2 x float>
@colour = external constant <4 x float>
@target = external global <4 x float>

define void @main() {
  %ij = call <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>* @ij, i32 0, i32 2)
  %r = call float @llvm.kgpu.interp.f32(i32 2, i32 4, i32 0, <2 x float> %ij)
  %g = call float @llvm.kgpu.interp.f32(i32 2, i32 5, i32 0, <2 x float> %ij)
  %b = call float @llvm.kgpu.interp.f32(i32 2, i32 6, i32 0, <2 x float> %ij)
  %c0 = insertelement <4 x float> <float undef, float undef, float undef, float 1.0>, float %r, i32 0
  %c1 = insertelement <4 x float> %c0, float %g, i32 1
  %c2 = insertelement <4 x float> %c1, float %b, i32 2
  call void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @target, <4 x float> %c2, i32 0, i32 4)
  ret void
}

declare <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>*, i32, i32)
declare float @llvm.kgpu.interp.f32(i32, i32, i32, <2 x float>)
declare void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>*, <4 x float>, i32, i32)

!kgpu.symbols.input = !{!0, !1}
!kgpu.symbols.output = !{!2}
!0 = !{<2 x float>* @ij, i32 4, i32 2, i64 0, i32 2339}
!1 = !{<4 x float>* @colour, i32 9, i32 4, i64 18014398509481988, i32 36}
!2 = !{<4 x float>* @target, i32 5, i32 4, i64 0, i32 8228}
