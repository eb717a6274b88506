; Initialises the locks in local memory in each kernel that uses them, also in functions that it
; calls.
; RUN: kclc-opt -run=KernelSPLockInitPass %s | FileCheck %s

declare i32 addrspace(3)* @llvm.kgpu.sp.atomic.lock.ptr.p3i32()

define void @take() {
  %p = call i32 addrspace(3)* @llvm.kgpu.sp.atomic.lock.ptr.p3i32()
  store i32 1, i32 addrspace(3)* %p
  ret void
}

; CHECK-LABEL: @takes
; CHECK-NEXT:    %[[A:.*]] = call i32 addrspace(3)* @llvm.kgpu.sp.ex.lock.ptr.p3i32()
; CHECK-NEXT:    store i32 0, i32 addrspace(3)* %[[A]], align 4
; CHECK-NEXT:    %[[B:.*]] = call i32 addrspace(3)* @llvm.kgpu.sp.atomic.lock.ptr.p3i32()
; CHECK-NEXT:    store i32 0, i32 addrspace(3)* %[[B]], align 4
; CHECK-NEXT:    call void @llvm.kstr.barrier(i32 1)
; CHECK-NEXT:    call void @take()
define void @takes() "kgpu.attr"="kernel" {
  call void @take()
  ret void
}

; CHECK-LABEL: @other
; CHECK-NEXT:    ret void
define void @other() "kgpu.attr"="kernel" {
  ret void
}
