; Barriers and fences. The results of a kernel rarely show that one of them is missing.
; RUN: kclc-llc -stop-after=finalize-isel -verify-machineinstrs %s | FileCheck %s

@__kstr_gShaderLang = weak constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

; Fences before a barrier wait for the accesses that it
; orders. The barriers of OpenCL 2.0 end their basic blocks.
; CHECK-LABEL: name: barriers
; CHECK-LABEL: bb.0
; CHECK:      FENCEl 1
; CHECK-NEXT: BARl 1
; CHECK-NEXT: FENCEg 1
; CHECK-NEXT: BARg 1
; CHECK-NEXT: FENCEl 1
; CHECK-NEXT: FENCEg 1
; CHECK-NEXT: BAR 1
; CHECK-NEXT: FENCEg 1
; CHECK-NEXT: BARg 1
; CHECK:      bb.1
; CHECK:      NOP 0, 8193
; CHECK:      bb.2
; CHECK-NEXT: FENCEg 1
; CHECK-NEXT: FENCEl 1
; CHECK-NEXT: END 0
define spir_kernel void @barriers() "kgpu.attr"="kernel" {
  call void @llvm.kstr.barrier(i32 1)
  call void @llvm.kstr.barrier(i32 2)
  call void @llvm.kstr.barrier(i32 3)
  call void @llvm.kgpu.work.group.barrier(i32 2, i32 2)
  call void @llvm.kgpu.sub.group.barrier(i32 1, i32 3)
  call void @llvm.kstr.mem.fence(i32 3)
  ret void
}

; CHECK-LABEL: name: fences
; CHECK-LABEL: bb.0
; CHECK-NEXT: FENCEgrgpu 1
; CHECK-NEXT: CCINV 1
; CHECK-NEXT: FENCEg 1
; CHECK-NEXT: FENCEg 1
; CHECK-NEXT: FENCEl 1
; CHECK-NEXT: DCFLUshr 1
; CHECK-NEXT: CCINV 1
; CHECK-NEXT: END 0
define spir_kernel void @fences() "kgpu.attr"="kernel" {
  fence syncscope("memory_scope_device") acquire
  fence syncscope("memory_scope_device") release
  fence syncscope("memory_scope_workgroup") acq_rel
  fence syncscope("memory_scope_workgroup memory_type_workgroup") acq_rel
  fence syncscope("memory_scope_all_svm_devices") seq_cst
  ret void
}

; CHECK-LABEL: name: atomics
; CHECK: ILOADTHRCCHEg
; CHECK-NEXT: FENCEgrgpu 1
; CHECK-NEXT: CCINV 1
; CHECK-NEXT: FENCEggpu 1
; CHECK-NEXT: ISTOREg
; CHECK-NEXT: FENCEggpu 1
; CHECK-NEXT: AADDgu32 {{.*}}, 1025
; CHECK-NEXT: FENCEggpu 1
; CHECK-NEXT: CCINV 1
; CHECK-NEXT: AXCHGgu32 {{.*}}, 1
; CHECK-NEXT: END 0
define spir_kernel void @atomics(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  %a = load atomic i32, i32 addrspace(1)* %p syncscope("memory_scope_device") acquire, align 4
  store atomic i32 %a, i32 addrspace(1)* %p syncscope("memory_scope_device") release, align 4
  %b = atomicrmw add i32 addrspace(1)* %p, i32 %a syncscope("memory_scope_device") acq_rel
  %c = atomicrmw xchg i32 addrspace(1)* %p, i32 %a syncscope("memory_scope_all_svm_devices") monotonic
  ret void
}
declare void @llvm.kstr.barrier(i32)
declare void @llvm.kgpu.work.group.barrier(i32, i32)
declare void @llvm.kgpu.sub.group.barrier(i32, i32)
declare void @llvm.kstr.mem.fence(i32)
