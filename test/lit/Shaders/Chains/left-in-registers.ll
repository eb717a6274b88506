; Reads outputs of the vertex shader in their registers: a vector, half numbers, the result of
; a square root, which may still be pending, and a new header. A preamble runs in between; it
; computes the last component.
; RUN: run-shader --every-generation %heads/left-in-registers.ll %s > %t
; RUN: FileCheck %s < %t
; RUN: run-shader --every-generation -O0 %heads/left-in-registers.ll %s | diff %t -
; RUN: run-shader --every-generation --registers=8 %heads/left-in-registers.ll %s | diff %t -
; RUN: run-shader --options=-verify-machineinstrs %heads/left-in-registers.ll %s | diff %t -

; CHECK:      colour[0] = 0 0 1 1.5
; CHECK-NEXT: colour[1] = 2 1 1 1.5
; CHECK-NEXT: colour[2] = 2 1 1 1.5
; CHECK-NEXT: colour[3] = 2 1 2 1.5
; CHECK-NEXT: colour[4] = 2 1 2 1.5
; CHECK-NEXT: colour[5] = 2.82843 2 2 1.5

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 2, i32 15, i32 0, i32 0>
; One instance, 3 input vertices, triangles to triangle strips, 3 output vertices.
@__kstr_GSMetaInfo = constant <6 x i32> <i32 1, i32 3, i32 3, i32 3, i32 0, i32 3>
@header = external constant i32
@row = external constant <4 x float>
@length = external constant float
@halves = external constant <2 x half>
@position = external global <4 x float>
@colour = external global <4 x float>

define void @main() {
  %row = call <4 x float> @llvm.kgpu.global.vec.get.reg.v4f32.p0v4f32(<4 x float>* @row, i32 0, i32 4)
  %length = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @length, i32 0, i32 1)
  %h = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @header, i32 0, i32 1)
  %u = call half @llvm.kgpu.global.fget.reg.f16.p0v2f16(<2 x half>* @halves, i32 0, i32 1)
  %v = call half @llvm.kgpu.global.fget.reg.f16.p0v2f16(<2 x half>* @halves, i32 1, i32 1)
  %more = fadd half %u, %v
  %green = fpext half %more to float
  %primitive = lshr i32 %h, 8
  %blue = uitofp i32 %primitive to float
  %row0 = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 0, i32 0, i32 0)
  %row1 = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 1, i32 0, i32 0)
  %rows = fadd <4 x float> %row0, %row1
  %rows.x = extractelement <4 x float> %rows, i32 0
  %rows.y = extractelement <4 x float> %rows, i32 1
  %more.rows = fadd float %rows.x, %rows.y
  %c0 = insertelement <4 x float> undef, float %length, i32 0
  %c1 = insertelement <4 x float> %c0, float %green, i32 1
  %c2 = insertelement <4 x float> %c1, float %blue, i32 2
  %c3 = insertelement <4 x float> %c2, float %more.rows, i32 3
  call void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @position, <4 x float> %row, i32 0, i32 4)
  call void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @colour, <4 x float> %c3, i32 0, i32 4)
  ret void
}

declare <4 x float> @llvm.kgpu.global.vec.get.reg.v4f32.p0v4f32(<4 x float>*, i32, i32)
declare float @llvm.kgpu.global.fget.reg.f32.p0f32(float*, i32, i32)
declare half @llvm.kgpu.global.fget.reg.f16.p0v2f16(<2 x half>*, i32, i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
declare void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>*, <4 x float>, i32, i32)

!kgpu.symbols.input = !{!0, !1, !2, !3}
!kgpu.symbols.output = !{!4, !5}
!0 = !{<4 x float>* @row, i32 4, i32 4, i64 4503599627370500, i32 36}
!1 = !{i32* @header, i32 4, i32 1, i64 4503599627370497, i32 42500}
!2 = !{float* @length, i32 4, i32 1, i64 4503599627370504, i32 8}
!3 = !{<2 x half>* @halves, i32 4, i32 2, i64 4503599627370520, i32 35}
!4 = !{<4 x float>* @position, i32 5, i32 4, i64 0, i32 38948}
!5 = !{<4 x float>* @colour, i32 3, i32 4, i64 4, i32 36}
