; A dump stores 32 registers to an address, which consists of two words with 64-bit pointers.
; RUN: kclc-llc -verify-machineinstrs -stop-after=finalize-isel %s | FileCheck %s
; RUN: kclc-llc -mtriple=kgpu_64 -verify-machineinstrs -stop-after=finalize-isel %s | FileCheck %s --check-prefix=WIDE
; RUN: kclc-llc -mtriple=kgpu_64 -verify-machineinstrs %s | FileCheck %s --check-prefix=CODE

@__kstr_gShaderLang = weak constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

; CHECK: DUMPALLGPRS %{{[0-9]+}}{{$}}
; WIDE:  DUMPALLGPRS %{{[0-9]+}}, implicit %{{[0-9]+}}
; CODE-COUNT-31: ISTOREg64 $r0_0, $r0_1,
; CODE: ISTOREg64 killed $r0_0, killed $r0_1, 496,
define spir_kernel void @dump(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  call void @llvm.kgpu.dumpallgprs.p1i32(i32 addrspace(1)* %p)
  ret void
}
declare void @llvm.kgpu.dumpallgprs.p1i32(i32 addrspace(1)*)
