; 64-bit atomic accesses aren't split, since instruction selection implements their memory order.
; RUN: kclc-opt -run=KGPUEmulate %s | FileCheck %s

; CHECK-LABEL: @f(
; CHECK: %v = load atomic i64, i64 addrspace(1)* %p syncscope("memory_scope_device") acquire, align 8
; CHECK: [[LO:%.*]] = call i32 @llvm.kgpu.extract.lo(i64 %v)
; CHECK: [[SUM:%.*]] = add i32 [[LO]], 1
; CHECK: [[NEW:%.*]] = call i64 @llvm.kgpu.compose.i64(i32 [[SUM]], i32 {{.*}})
; CHECK: store atomic i64 [[NEW]], i64 addrspace(1)* %p syncscope("memory_scope_device") release, align 8
define void @f(i64 addrspace(1)* %p) {
  %v = load atomic i64, i64 addrspace(1)* %p syncscope("memory_scope_device") acquire, align 8
  %s = add i64 %v, 1
  store atomic i64 %s, i64 addrspace(1)* %p syncscope("memory_scope_device") release, align 8
  ret void
}
