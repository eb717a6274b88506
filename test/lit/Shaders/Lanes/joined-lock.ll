; An optimiser has merged the critical section of a lock, in a loop, with the code after
; the loop, and left the block before the loop's latch: dst[i] = 64 + 64.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O0 %s | FileCheck %s

; CHECK:      dst[0] = 128
; CHECK-NEXT: dst[1] = 128
; CHECK:      dst[127] = 128

define void @main() {
  %i = call i32 @item()
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %b = inttoptr i32 %s to i32 addrspace(1)*
  %group = lshr i32 %i, 6
  %lock = getelementptr i32, i32 addrspace(1)* %b, i32 %group
  %place = add i32 %group, 2
  %count = getelementptr i32, i32 addrspace(1)* %b, i32 %place
  store i32 0, i32 addrspace(1)* %lock
  store i32 0, i32 addrspace(1)* %count
  call void @llvm.kstr.barrier(i32 2)
  br label %again
again:
  %old = atomicrmw xchg i32 addrspace(1)* %lock, i32 1 syncscope("memory_scope_device") acquire
  %free = icmp eq i32 %old, 0
  br i1 %free, label %inside, label %next
inside:
  %n = load i32, i32 addrspace(1)* %count
  %more = add i32 %n, 1
  store i32 %more, i32 addrspace(1)* %count
  %open = atomicrmw xchg i32 addrspace(1)* %lock, i32 0 syncscope("memory_scope_device") release
  call void @llvm.kstr.barrier(i32 2)
  %all = load i32, i32 addrspace(1)* %count
  %lanes = call i32 @llvm.kgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 1)
  %sum = add i32 %all, %lanes
  %result = sitofp i32 %sum to float
  call void @result(float %result)
  ret void
next:
  br label %again
}
declare void @llvm.kstr.barrier(i32)
declare i32 @llvm.kgpu.subgroup.reduce.int.i32(i32, i32, i32)
