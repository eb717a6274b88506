; A prefetch has the low word of its address as an operand, but reads both words.
; RUN: kclc-llc -mtriple=kgpu_64 -stop-after=finalize-isel -verify-machineinstrs %s | FileCheck %s

@__kstr_gShaderLang = weak constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

; CHECK: [[LOW:%[0-9]+]]:fullrc = COPY $xc80_0
; CHECK: [[HIGH:%[0-9]+]]:fullrc = COPY $xc81_0
; CHECK: PREFETCH [[LOW]], 0, 16, 0, implicit [[HIGH]]
define spir_kernel void @k(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  call void @llvm.opencl.prefetchi.p1i32(i32 addrspace(1)* %p, i32 4)
  ret void
}
declare void @llvm.opencl.prefetchi.p1i32(i32 addrspace(1)*, i32)
