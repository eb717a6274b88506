; The lanes of a group take a lock in turns. The critical section stays in the loop,
; although it has no path to another iteration: dst[i] = 64.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O0 %s | FileCheck %s

; The same with a variable as the exit condition.
; RUN: sed "s/label %%end ; or next/label %%next/" %s > %t.ll
; RUN: %compute %t.ll | FileCheck %s

; CHECK:      dst[0] = 64
; CHECK-NEXT: dst[1] = 64
; CHECK:      dst[127] = 64

define internal i32 @take(i32 addrspace(1)* %lock) {
  %old = atomicrmw xchg i32 addrspace(1)* %lock, i32 1 syncscope("memory_scope_device") acquire
  ret i32 %old
}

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
  %done = alloca i32
  store i32 0, i32* %done
  call void @llvm.kstr.barrier(i32 2)
  br label %again

again:
  %old = call i32 @take(i32 addrspace(1)* %lock)
  %free = icmp eq i32 %old, 0
  br i1 %free, label %inside, label %next

inside:
  %n = load i32, i32 addrspace(1)* %count
  %more = add i32 %n, 1
  store i32 %more, i32 addrspace(1)* %count
  %open = atomicrmw xchg i32 addrspace(1)* %lock, i32 0 syncscope("memory_scope_device") release
  store i32 1, i32* %done
  br label %end ; or next

next:
  %d = load i32, i32* %done
  %has = icmp eq i32 %d, 1
  br i1 %has, label %end, label %again

end:
  call void @llvm.kstr.barrier(i32 2)
  %all = load i32, i32 addrspace(1)* %count
  %result = sitofp i32 %all to float
  call void @result(float %result)
  ret void
}

declare void @llvm.kstr.barrier(i32)
