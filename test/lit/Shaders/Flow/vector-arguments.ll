; After the preamble of a vertex shader, some arguments are in registers that no other
; value may use. The vector that one of them is extracted from still has consecutive
; registers: x = (u * u + v) * 2 + row[2], y = row[0], with row u of the matrix with 1
; on its diagonal.
; RUN: run-shader %s | FileCheck %s
; RUN: run-shader --chip=0x06010000 %s | FileCheck %s
; RUN: run-shader -O=0 %s | FileCheck %s

; CHECK:      uv[0] = 0 1
; CHECK-NEXT: uv[1] = 9 0
; CHECK-NEXT: uv[2] = 4 1

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 0, i32 15, i32 0, i32 0>
@in_uv = external constant <2 x float>
@uv = external global <2 x float>

define internal float @sum(float %a, float %b, float %c, float %d, float %e) noinline {
  %ab = fmul float %a, %b
  %abc = fadd float %ab, %c
  %abcd = fmul float %abc, %d
  %all = fadd float %abcd, %e
  ret float %all
}

define void @main() {
  %in = call <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>* @in_uv, i32 0, i32 2)
  %u = extractelement <2 x float> %in, i32 0
  %v = extractelement <2 x float> %in, i32 1
  %m0 = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 0, i32 0, i32 0)
  %one = extractelement <4 x float> %m0, i32 0
  %four = fadd float %one, 3.0
  %two = call float @llvm.sqrt.f32(float %four)

  %i = fptoui float %u to i32
  %row = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 %i, i32 0, i32 0)
  %third = extractelement <4 x float> %row, i32 2
  %x = call float @sum(float %u, float %u, float %v, float %two, float %third)
  %y = extractelement <4 x float> %row, i32 0
  %x0 = insertelement <2 x float> undef, float %x, i32 0
  %xy = insertelement <2 x float> %x0, float %y, i32 1
  call void @llvm.kgpu.global.fset.reg.p0v2f32.v2f32(<2 x float>* @uv, <2 x float> %xy, i32 0, i32 2)
  ret void
}

declare float @llvm.sqrt.f32(float)
declare <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>*, i32, i32)
declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
declare void @llvm.kgpu.global.fset.reg.p0v2f32.v2f32(<2 x float>*, <2 x float>, i32, i32)

!kgpu.symbols.input = !{!0}
!kgpu.symbols.output = !{!1}
!0 = !{<2 x float>* @in_uv, i32 2, i32 2, i64 4, i32 35}
!1 = !{<2 x float>* @uv, i32 3, i32 2, i64 4, i32 35}
