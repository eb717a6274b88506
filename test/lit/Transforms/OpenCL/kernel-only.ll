; Keeps a single kernel, with the kernels that run blocks which it enqueues, also in functions
; that it calls. Names don't matter.
; RUN: kclc-opt -run=kgpu-kernel-elimination -kernel-only=b %s | FileCheck %s
; RUN: kclc-opt -run=kgpu-kernel-elimination -kernel-only=none %s | FileCheck %s --check-prefix=NONE

; CHECK:     define void @a() {
; CHECK:     define void @b() #[[KERNEL:[0-9]+]] {
; CHECK:     define void @__b_block_invoke_2() #[[UNUSED:[0-9]+]] {
; CHECK:     define void @__start_block_invoke_kernel() #[[BLOCK:[0-9]+]] {
; CHECK-DAG: attributes #[[KERNEL]] = { "kgpu.attr"="kernel {{.*}}
; CHECK-DAG: attributes #[[UNUSED]] = { "kgpu.attr"="_enqueued_block_invoker_" }
; CHECK-DAG: attributes #[[BLOCK]] = { "kgpu.attr"="kernel {{.*}}
; CHECK:     !opencl.kernels = !{!0, !1}
; CHECK-DAG: !0 = !{void ()* @b}
; CHECK-DAG: !1 = !{void ()* @__start_block_invoke_kernel}

; The kernel may be in another module, and call start().
; NONE: !opencl.kernels = !{!0}
; NONE: !0 = !{void ()* @__start_block_invoke_kernel}

define void @a() "kgpu.attr"="kernel" {
  ret void
}
define void @b() "kgpu.attr"="kernel has_kek_enqueue" {
  call void @start()
  ret void
}
define void @__b_block_invoke_2() "kgpu.attr"="kernel _enqueued_block_invoker_" {
  ret void
}
define void @start() {
  call void @enqueue(i32 ptrtoint (void ()* @__start_block_invoke_kernel to i32))
  ret void
}
define void @__start_block_invoke_kernel() "kgpu.attr"="kernel _enqueued_block_invoker_" {
  ret void
}
declare void @enqueue(i32)
!opencl.kernels = !{!0, !1, !2, !3, !4}
!0 = !{void ()* @a}
!1 = !{void ()* @b}
!2 = !{void ()* @__b_block_invoke_2}
!3 = !{}
!4 = !{void ()* @__start_block_invoke_kernel}
