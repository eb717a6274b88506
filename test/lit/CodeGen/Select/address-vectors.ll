; RUN: kclc-llc -stop-after=finalize-isel -verify-machineinstrs %s | FileCheck %s

; A constant vector of addresses that only the linker knows is built element by element.
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
@g = addrspace(1) global i32 3
@h = addrspace(1) global i32 4

; CHECK-DAG: IMOVri @g, 1
; CHECK-DAG: IMOVri @h, 1
; CHECK: ILOADg
define spir_kernel void @k(i32 addrspace(1)* %o, i32 %i) "kgpu.attr"="kernel" {
  %p = extractelement <2 x i32 addrspace(1)*> <i32 addrspace(1)* @g, i32 addrspace(1)* @h>, i32 %i
  %v = load i32, i32 addrspace(1)* %p
  store i32 %v, i32 addrspace(1)* %o
  ret void
}
