; A named address space may be in local memory: each lane loads what the opposite lane
; has stored by an atomic operation.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O0 %s | FileCheck %s

; CHECK:      dst[0] = 63
; CHECK-NEXT: dst[1] = 62
; CHECK-NEXT: dst[63] = 0
; CHECK-NEXT: dst[64] = 127

@tile = internal addrspace(8388608) global [64 x i32] undef

define void @main() {
  %i = call i32 @item()
  %local = and i32 %i, 63
  %p = getelementptr [64 x i32], [64 x i32] addrspace(8388608)* @tile, i32 0, i32 %local
  store i32 0, i32 addrspace(8388608)* %p, align 4
  %old = atomicrmw add i32 addrspace(8388608)* %p, i32 %i syncscope("memory_scope_device") acq_rel
  call void @llvm.kstr.barrier(i32 1)
  %opposite = sub i32 63, %local
  %q = getelementptr [64 x i32], [64 x i32] addrspace(8388608)* @tile, i32 0, i32 %opposite
  %x = load i32, i32 addrspace(8388608)* %q, align 4
  %result = sitofp i32 %x to float
  call void @result(float %result)
  ret void
}

declare void @llvm.kstr.barrier(i32)

!kgpu.named_addrspace.bases = !{!0}
!kgpu.symbols.shared = !{!0}
!0 = !{[64 x i32] addrspace(8388608)* @tile}
