; The attributes of a kernel don't apply to kernels that call it.
; RUN: kclc-opt -run=kgpu-kernel-stubs,always-inline %s | FileCheck %s

; CHECK:      define internal void @__kernelbody_called(i32 %x) {
; CHECK-NEXT:   call void @use
; CHECK:      define spir_kernel void @caller()
; CHECK-NEXT:   call void @__kernelbody_called(i32 3)
; CHECK:      define spir_kernel void @called(i32 %x) #[[KERNEL:[0-9]+]] {
; CHECK-NEXT: kernelStubBB:
; CHECK-NEXT:   call void @llvm.opencl.reqd.work.group.size(i32 8, i32 4, i32 2)
; CHECK-NEXT:   call void @__kernelbody_called(i32 %x)
; CHECK-NEXT:   ret void
; CHECK:      attributes #[[KERNEL]] = { "kgpu.attr"="kernel" }
; CHECK:      = !{void (i32)* @called,
; CHECK:      = !{void ()* @caller,

define spir_kernel void @called(i32 %x) "kgpu.attr"="kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 4, i32 2)
  call void @use(i32 %x)
  ret void
}
define spir_kernel void @caller() "kgpu.attr"="kernel" {
  call spir_kernel void @called(i32 3)
  ret void
}
declare void @use(i32)
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
!opencl.kernels = !{!0, !1}
!0 = !{void (i32)* @called, !2}
!1 = !{void ()* @caller, !2}
!2 = !{!"kernel_index", i32 1}
