; A driver's named address space is in global memory: accesses become the same
; instructions as in address space 1, with the same fences, 64-bit operations and
; indexes.
; RUN: sed "s/addrspace(8388608)/addrspace(1)/g" %s > %t.ll
; RUN: run-shader --assembly --head=%heads/compute.ll %s > %t.named
; RUN: run-shader --assembly --head=%heads/compute.ll %t.ll | diff %t.named -
; RUN: run-shader --assembly --64 --chip=0x07020000 --head=%heads/compute.ll %s > %t.named
; RUN: run-shader --assembly --64 --chip=0x07020000 --head=%heads/compute.ll %t.ll | diff %t.named -
; RUN: run-shader --assembly -O0 --chip=0x06010000 --head=%heads/compute.ll %s > %t.named
; RUN: run-shader --assembly -O0 --chip=0x06010000 --head=%heads/compute.ll %t.ll | diff %t.named -

; dst[i] = 14 + i
; RUN: %compute %s | FileCheck %s
; CHECK:      dst[0] = 14
; CHECK-NEXT: dst[1] = 15
; CHECK:      dst[127] = 141

@buffer = external global i32

define void @main() {
  %i = call i32 @item()
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %b = inttoptr i32 %s to i32 addrspace(8388608)*
  %long = zext i32 %i to i64
  %p = getelementptr i32, i32 addrspace(8388608)* %b, i64 %long
  store atomic i32 7, i32 addrspace(8388608)* %p syncscope("memory_scope_device") release, align 4
  %seven = atomicrmw add i32 addrspace(8388608)* %p, i32 %i syncscope("memory_scope_device") acq_rel
  ; Neither of these changes the memory.
  %pairs = bitcast i32 addrspace(8388608)* %b to i64 addrspace(8388608)*
  %half = lshr i32 %i, 1
  %pair = getelementptr i64, i64 addrspace(8388608)* %pairs, i32 %half
  %same = atomicrmw or i64 addrspace(8388608)* %pair, i64 0 syncscope("memory_scope_device") seq_cst
  %other = cmpxchg i64 addrspace(8388608)* %pair, i64 -1, i64 0 syncscope("memory_scope_device") seq_cst seq_cst
  %sum = load atomic i32, i32 addrspace(8388608)* %p syncscope("memory_scope_device") acquire, align 4
  %plain = load i32, i32 addrspace(8388608)* %p, align 4
  %none = sub i32 %plain, %sum
  %x = add i32 %sum, %seven
  %y = add i32 %x, %none
  %result = sitofp i32 %y to float
  call void @result(float %result)
  ret void
}

!kgpu.named_addrspace.bases = !{!0}
!0 = !{i32* @buffer}
