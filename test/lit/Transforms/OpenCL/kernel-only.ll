; Keeps a single kernel, with the kernels that run blocks which it enqueues.
; RUN: kclc-opt -run=kgpu-kernel-elimination -kernel-only=b %s | FileCheck %s
; RUN: kclc-opt -run=kgpu-kernel-elimination -kernel-only=none %s | FileCheck %s --check-prefix=NONE

; CHECK:     define void @a() {
; CHECK:     define void @b() #[[KERNEL:[0-9]+]] {
; CHECK:     define void @__b_block_invoke_2() #[[BLOCK:[0-9]+]] {
; CHECK:     attributes #[[KERNEL]] = { "kgpu.attr"="kernel {{.*}}
; CHECK:     attributes #[[BLOCK]] = { "kgpu.attr"="kernel {{.*}}
; CHECK:     !opencl.kernels = !{!0, !1}
; CHECK-DAG: !0 = !{void ()* @b}
; CHECK-DAG: !1 = !{void ()* @__b_block_invoke_2}
; NONE:       define void @b()
; NONE-NOT:   opencl.kernels

define void @a() "kgpu.attr"="kernel" {
  ret void
}
define void @b() "kgpu.attr"="kernel has_kek_enqueue" {
  ret void
}
define void @__b_block_invoke_2() "kgpu.attr"="kernel _enqueued_block_invoker_" {
  ret void
}
!opencl.kernels = !{!0, !1, !2, !3}
!0 = !{void ()* @a}
!1 = !{void ()* @b}
!2 = !{void ()* @__b_block_invoke_2}
!3 = !{}
