; RUN: kclc-opt -run=always-inline %s | FileCheck %s

; The marks of a function also apply to its callers once it is inlined.
; CHECK: define spir_kernel void @update({{.*}} !kgpu.table.in.memory {{.*}} !kgpu.private.per.lane
define spir_kernel void @update(i32 addrspace(1)* %to) {
  call void @increment(i32 addrspace(1)* %to)
  ret void
}
define internal void @increment(i32 addrspace(1)* %p) alwaysinline !kgpu.table.in.memory !0 !kgpu.private.per.lane !0 {
  %n = load i32, i32 addrspace(1)* %p
  %more = add i32 %n, 1
  store i32 %more, i32 addrspace(1)* %p
  ret void
}
!0 = !{}
