; A vertex shader that computes with vectors and dot products, and writes all components
; of an output at once. The texture coordinates are doubled. Element z of the matrix's
; third row, the only one that isn't 0, is added to them.
; RUN: run-shader %s | FileCheck %s
; RUN: run-shader --chip=0x06010000 %s | FileCheck %s
; RUN: run-shader --chip=0x07020000 %s | FileCheck %s
; Shaders in the languages of other drivers allocate the registers differently.
; RUN: sed "s/i32 0, i32 15/i32 0, i32 8/" %s > %t.ll
; RUN: run-shader %t.ll | FileCheck %s

; CHECK:      uv[0] = 1 1
; CHECK-NEXT: uv[1] = 5 1
; CHECK-NEXT: uv[2] = 1 5
; CHECK-NEXT: position[0] = -0.9 -0.9 0 1
; CHECK-NEXT: position[1] = 0.9 -0.9 0 1
; CHECK-NEXT: position[2] = -0.9 0.9 0 1

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 0, i32 15, i32 0, i32 0>
@in_position = external constant <4 x float>
@in_uv = external constant <2 x float>
@position = external global <4 x float>
@uv = external global <2 x float>

define void @main() {
  %p = call <4 x float> @llvm.kgpu.global.vec.get.reg.v4f32.p0v4f32(<4 x float>* @in_position, i32 0, i32 4)
  %c = call <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>* @in_uv, i32 0, i32 2)
  %m0 = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 0, i32 0, i32 0)
  %m1 = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 1, i32 0, i32 0)
  %m2 = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 2, i32 0, i32 0)
  %m3 = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 3, i32 0, i32 0)
  %x = call float @llvm.kgpu.dp4(<4 x float> %m0, <4 x float> %p)
  %y = call float @llvm.kgpu.dp4(<4 x float> %m1, <4 x float> %p)
  %z = call float @llvm.kgpu.dp4(<4 x float> %m2, <4 x float> %p)
  %w = call float @llvm.kgpu.dp4(<4 x float> %m3, <4 x float> %p)
  %q0 = insertelement <4 x float> undef, float %x, i32 0
  %q1 = insertelement <4 x float> %q0, float %y, i32 1
  %q2 = insertelement <4 x float> %q1, float %z, i32 2
  %q3 = insertelement <4 x float> %q2, float %w, i32 3
  %row = shufflevector <4 x float> %m2, <4 x float> undef, <2 x i32> <i32 2, i32 2>
  %double = fadd <2 x float> %c, %c
  %sum = fadd <2 x float> %double, %row
  call void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @position, <4 x float> %q3, i32 0, i32 4)
  call void @llvm.kgpu.global.fset.reg.p0v2f32.v2f32(<2 x float>* @uv, <2 x float> %sum, i32 0, i32 2)
  ret void
}

declare <4 x float> @llvm.kgpu.global.vec.get.reg.v4f32.p0v4f32(<4 x float>*, i32, i32)
declare <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>*, i32, i32)
declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
declare float @llvm.kgpu.dp4(<4 x float>, <4 x float>)
declare void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>*, <4 x float>, i32, i32)
declare void @llvm.kgpu.global.fset.reg.p0v2f32.v2f32(<2 x float>*, <2 x float>, i32, i32)

!kgpu.symbols.input = !{!0, !1}
!kgpu.symbols.output = !{!2, !3}
!0 = !{<4 x float>* @in_position, i32 2, i32 4, i64 0, i32 36, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!1 = !{<2 x float>* @in_uv, i32 2, i32 2, i64 4, i32 35, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!2 = !{<4 x float>* @position, i32 5, i32 4, i64 0, i32 38948, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!3 = !{<2 x float>* @uv, i32 3, i32 2, i64 4, i32 35, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
