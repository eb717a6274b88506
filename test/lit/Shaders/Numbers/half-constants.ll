; A repeated instruction converts two constants to halves. Hardware that executes such
; repetitions on half registers in pairs needs only one cycle for both, so one more idle
; cycle has to follow.
; RUN: run-shader --assembly --chip=0x06010000 %s | FileCheck %s

; CHECK:      (rpt1)mov.f16f16 hr0.z, (r)hc8.z;
; CHECK-NEXT: (rpt1)nop;
; CHECK-NEXT: mov.f16f16 hr0.y, hr0.x;

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 0, i32 15, i32 0, i32 0>
@numbers = external constant <4 x float>
@halves = external global <4 x half>

define void @main() {
  %x = call float @llvm.kgpu.global.fget.reg.f32.p0v4f32(<4 x float>* @numbers, i32 0, i32 1)
  %z = call float @llvm.kgpu.global.fget.reg.f32.p0v4f32(<4 x float>* @numbers, i32 2, i32 1)
  %w = call float @llvm.kgpu.global.fget.reg.f32.p0v4f32(<4 x float>* @numbers, i32 3, i32 1)
  %hx = fptrunc float %x to half
  %hz = fptrunc float %z to half
  %hw = fptrunc float %w to half
  call void @llvm.kgpu.global.fset.reg.p0v4f16.f16(<4 x half>* @halves, half %hx, i32 0, i32 1)
  call void @llvm.kgpu.global.fset.reg.p0v4f16.f16(<4 x half>* @halves, half %hx, i32 1, i32 1)
  call void @llvm.kgpu.global.fset.reg.p0v4f16.f16(<4 x half>* @halves, half %hz, i32 2, i32 1)
  call void @llvm.kgpu.global.fset.reg.p0v4f16.f16(<4 x half>* @halves, half %hw, i32 3, i32 1)
  ret void
}

declare float @llvm.kgpu.global.fget.reg.f32.p0v4f32(<4 x float>*, i32, i32)
declare void @llvm.kgpu.global.fset.reg.p0v4f16.f16(<4 x half>*, half, i32, i32)

!kgpu.symbols.output = !{!0}
!kgpu.symbols.const = !{!1}
!0 = !{<4 x half>* @halves, i32 3, i32 4, i64 0, i32 31}
!1 = !{<4 x float>* @numbers, i32 1, i32 4, i64 4503599627370528, i32 36}
