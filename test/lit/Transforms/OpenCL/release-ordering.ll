; After a release to all devices, two loads from scratch memory of the runtime wait until earlier
; writes have completed. A release to a smaller scope needs none, nor do other chips.
; RUN: kclc-opt -chip=0x07010000 -run=kgpu-release-ordering %s | FileCheck %s
; RUN: kclc-opt -chip=0x44021400 -run=kgpu-release-ordering %s | FileCheck %s --check-prefix=OTHER
target triple = "kgpu_64"

; CHECK:     call void @llvm.kgpu.atomic.work.item.fence({{.*}})
; CHECK:     call {{.*}} @llvm.kgpu.get.scratch.ptr
; CHECK:     load atomic volatile i32
; CHECK:     load atomic volatile i32
; CHECK:     store atomic i32 1, {{.*}} syncscope("memory_scope_all_svm_devices") monotonic
; CHECK-NOT: load
; CHECK:     store atomic i32 2
; OTHER-NOT: load
define void @f(i32 addrspace(1)* %p) {
  store atomic i32 1, i32 addrspace(1)* %p syncscope("memory_scope_all_svm_devices") release, align 4
  store atomic i32 2, i32 addrspace(1)* %p syncscope("memory_scope_device") release, align 4
  ret void
}
