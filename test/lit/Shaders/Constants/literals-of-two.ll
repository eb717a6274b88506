; A binning shader, which only sorts triangles, runs with the constant registers of the
; shader that draws them. Its preamble stores after the buffers there, and after the
; literals, here c9.x.
; RUN: run-shader --assembly %s | FileCheck %s
; RUN: run-shader --assembly --chip=0x06010000 %s | FileCheck %s
; RUN: run-shader --assembly --chip=0x07020000 %s | FileCheck %s
; CHECK: stc c[40]

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 0, i32 8, i32 0, i32 0>
@k = external constant float
@in = external constant float
@out = external global float
define void @main() {
  %k = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @k, i32 0, i32 1)
  %x = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @in, i32 0, i32 1)
  %root = call float @llvm.sqrt.f32(float %k)
  %power = call float @llvm.exp2.f32(float %root)
  %wave = call float @llvm.sin.f32(float %power)
  %y = fadd float %x, %wave
  call void @llvm.kgpu.global.fset.reg.p0f32.f32(float* @out, float %y, i32 0, i32 1)
  ret void
}
declare float @llvm.kgpu.global.fget.reg.f32.p0f32(float*, i32, i32)
declare void @llvm.kgpu.global.fset.reg.p0f32.f32(float*, float, i32, i32)
declare float @llvm.sqrt.f32(float)
declare float @llvm.exp2.f32(float)
declare float @llvm.sin.f32(float)
!kgpu.symbols.const = !{!0}
!kgpu.symbols.input = !{!1}
!kgpu.symbols.output = !{!2}
; In c0.x.
!0 = !{float* @k, i32 1, i32 1, i64 4503599627370496, i32 8}
!1 = !{float* @in, i32 2, i32 1, i64 0, i32 8}
!2 = !{float* @out, i32 3, i32 1, i64 0, i32 8}
!kgpu_binning = !{}
!kgpu.cb.scs = !{!3, !4}
!3 = !{i32 0, i32 0, i32 0, i32 2}
!4 = !{i32 0, i32 0}
!kgpu.constant.dcb.data = !{!5, !6}
!5 = !{}
!6 = !{i64 4503599627370532, float 3.0}
