; A driver marks scalars that were a vector, here in another order than that of the
; code. If an option enables it, one repeated instruction computes them, in the
; registers of its operands.
; RUN: %compute %s | FileCheck %s
; RUN: %compute --options=-disable-pre-ra-combiner=0 %s | FileCheck %s
; RUN: %compute --options=-enable-new-vectorize=0 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --options=-enable-new-vectorize=0 --trace %s | FileCheck %s --check-prefix=CODE
; RUN: run-shader --head=%heads/compute.ll "--options=-enable-new-vectorize=0 -disable-pre-ra-combiner=0" --trace %s | FileCheck %s --check-prefix=CODE

; Without the vectoriser, only the marked instructions are combined.
; CODE-NOT: (rpt{{.*}}add.f
; CODE: (rpt{{[12]}})max.f

; CHECK: dst[1] = 12
; CHECK: dst[127] = 12

define void @main() {
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %a = fadd float %x, 1.0
  %b = fadd float %x, 3.0
  %c = fadd float %x, 9.0
  %d = fadd float %x, 7.0
  %w = call float @llvm.kgpu.max.f32(float %d, float %x), !combine !4
  %y = call float @llvm.kgpu.max.f32(float %b, float %x), !combine !2
  %v = call float @llvm.kgpu.max.f32(float %a, float %x), !combine !1
  %z = call float @llvm.kgpu.max.f32(float %c, float %x), !combine !3
  %r0 = fsub float %w, %y
  %r1 = fsub float %z, %v
  %r2 = fadd float %r1, %r0
  call void @result(float %r2)
  ret void
}
declare float @llvm.kgpu.max.f32(float, float)
!0 = distinct !{}
!1 = !{!0, i32 0}
!2 = !{!0, i32 1}
!3 = !{!0, i32 2}
!4 = !{!0, i32 3}
