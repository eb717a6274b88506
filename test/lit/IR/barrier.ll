; Other work-items may write to local memory, so no value is forwarded across a barrier, even if the
; variable is internal to the module.
; RUN: kclc-opt -run=globals-aa,early-cse-memssa,gvn,dse %s | FileCheck %s

@local = internal addrspace(3) global [64 x i32] undef
declare void @llvm.kgpu.work.group.barrier(i32, i32)

; CHECK-LABEL: @exchange
; CHECK: store i32 %v
; CHECK: call void @llvm.kgpu.work.group.barrier
; CHECK: %[[READ:.*]] = load i32, {{.*}}@local
; CHECK: ret i32 %[[READ]]
define i32 @exchange(i1 %first, i32 %v) {
  br i1 %first, label %write, label %join
write:
  store i32 %v, i32 addrspace(3)* getelementptr ([64 x i32], [64 x i32] addrspace(3)* @local, i32 0, i32 0)
  br label %join
join:
  call void @llvm.kgpu.work.group.barrier(i32 1, i32 1)
  %r = load i32, i32 addrspace(3)* getelementptr ([64 x i32], [64 x i32] addrspace(3)* @local, i32 0, i32 0)
  ret i32 %r
}
