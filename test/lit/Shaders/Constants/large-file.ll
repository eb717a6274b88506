; A driver that has more than 1,024 constants in registers. A uniform may be after
; these, and the preamble waits for its stores to them.
; RUN: run-shader --head=%heads/compute.ll --chip=0x07010000 --set=35=1 --assembly %s | FileCheck %s
; CHECK:      (sy)nop
; CHECK-NEXT: (sy)(ss)shpe
; CHECK:      c350.x

@far = external constant float
define void @main() {
  %i = call i32 @item()
  %far = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @far, i32 0, i32 1)
  %k = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %a = fdiv float %k, 3.0
  %b = fdiv float %far, %a
  %x = uitofp i32 %i to float
  %y = fadd float %x, %b
  %z = fmul float %y, %far
  call void @result(float %z)
  ret void
}
!kgpu.symbols.const = !{!0}
!0 = !{float* @far, i32 1, i32 1, i64 4503599627371896, i32 8}
!kgpu.constant_store.limits = !{!1}
!1 = !{i32 504}
