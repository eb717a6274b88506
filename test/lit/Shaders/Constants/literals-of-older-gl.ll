; Drivers of older GL write literals to the constant registers that the program object
; names.
; RUN: run-shader --every-generation %s | FileCheck %s
; CHECK:      y[0] = 7.875
; CHECK-NEXT: y[1] = 17.125
; CHECK-NEXT: y[2] = 7.875

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

; Shader type 0, language 1.
@__kstr_gShaderLang = constant <4 x i32> <i32 0, i32 1, i32 0, i32 0>
@x = external constant float
@y = external global float

define void @main() {
  %x = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @x, i32 0, i32 1)
  %product = fmul float %x, 4.625
  %y = fadd float %product, 7.875
  call void @llvm.kgpu.global.fset.reg.p0f32.f32(float* @y, float %y, i32 0, i32 1)
  ret void
}

declare float @llvm.kgpu.global.fget.reg.f32.p0f32(float*, i32, i32)
declare void @llvm.kgpu.global.fset.reg.p0f32.f32(float*, float, i32, i32)

!kgpu.symbols.input = !{!0}
!kgpu.symbols.output = !{!1}
!0 = !{float* @x, i32 2, i32 1, i64 1, i32 8}
!1 = !{float* @y, i32 3, i32 1, i64 1, i32 8}
