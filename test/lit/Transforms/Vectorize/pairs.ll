; Vectorises four adjacent loads, their multiply-adds and their stores, in two rounds.
; RUN: kclc-opt -run=bb-vectorize36,instcombine %s | FileCheck %s
; RUN: kclc-opt -run=bb-vectorize36 -bb-vectorize-no-floats %s | FileCheck %s --check-prefix=APART
; RUN: kclc-opt -run=bb-vectorize36 -bb-vectorize-no-mem-ops %s | FileCheck %s --check-prefix=APART
; RUN: kclc-opt -run=bb-vectorize36 -bb-vectorize-aligned-only %s | FileCheck %s --check-prefix=APART
; RUN: kclc-opt -run=bb-vectorize36 -bb-vectorize-search-limit=2 %s | FileCheck %s --check-prefix=APART
; APART-LABEL: @four(
; APART-NOT:   <{{[234]}} x
; APART:       ret void

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"

; CHECK-LABEL: @four(
; CHECK:       load <4 x float>
; CHECK-NOT:   load
; CHECK:       call <4 x float> @llvm.fma.v4f32
; CHECK-NOT:   call
; CHECK:       store <4 x float>
; CHECK-NOT:   store
define void @four(float addrspace(1)* noalias %o, float addrspace(1)* noalias %a) {
  %a1 = getelementptr float, float addrspace(1)* %a, i32 1
  %a2 = getelementptr float, float addrspace(1)* %a, i32 2
  %a3 = getelementptr float, float addrspace(1)* %a, i32 3
  %o1 = getelementptr float, float addrspace(1)* %o, i32 1
  %o2 = getelementptr float, float addrspace(1)* %o, i32 2
  %o3 = getelementptr float, float addrspace(1)* %o, i32 3
  %v0 = load float, float addrspace(1)* %a
  %r0 = call float @llvm.fma.f32(float %v0, float 2.0, float 1.0)
  store float %r0, float addrspace(1)* %o
  %v1 = load float, float addrspace(1)* %a1
  %r1 = call float @llvm.fma.f32(float %v1, float 3.0, float 1.0)
  store float %r1, float addrspace(1)* %o1
  %v3 = load float, float addrspace(1)* %a3
  %r3 = call float @llvm.fma.f32(float %v3, float 5.0, float 1.0)
  store float %r3, float addrspace(1)* %o3
  %v2 = load float, float addrspace(1)* %a2
  %r2 = call float @llvm.fma.f32(float %v2, float 4.0, float 1.0)
  store float %r2, float addrspace(1)* %o2
  ret void
}

; Not merged: the store in between may clobber the second load.
; CHECK-LABEL: @written(
; CHECK:       load float
; CHECK:       store float
; CHECK:       load float
define float @written(float addrspace(1)* %o, float addrspace(1)* %a) {
  %a1 = getelementptr float, float addrspace(1)* %a, i32 1
  %v0 = load float, float addrspace(1)* %a
  store float %v0, float addrspace(1)* %o
  %v1 = load float, float addrspace(1)* %a1
  %r = fadd float %v0, %v1
  ret float %r
}

; The operands of the second load would move up with it, but its address depends on the first load.
; CHECK-LABEL: @chained(
; CHECK-NOT:   <2 x i32>
; CHECK:       ret
define i32 @chained(i32 addrspace(1)* %a) {
  %v0 = load i32, i32 addrspace(1)* %a
  %zero = and i32 %v0, 0
  %one = add i32 %zero, 1
  %a1 = getelementptr i32, i32 addrspace(1)* %a, i32 %one
  %v1 = load i32, i32 addrspace(1)* %a1
  %r = add i32 %v0, %v1
  ret i32 %r
}

declare float @llvm.fma.f32(float, float, float)
