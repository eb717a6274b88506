; Folds calls with constant operands, and then their users. A call with a variable operand remains.
; RUN: kclc-opt -run=kgpu-fold-intrinsics %s | FileCheck %s
; RUN: kclc-opt -run=early-cse %s | FileCheck --check-prefix=LLVM %s
target triple = "kgpu"

; CHECK-LABEL: @chain(
; CHECK-NEXT: ret float 2.500000e-01
define float @chain() {
  %half = call float @llvm.kgpu.rcp.f32(float 2.0)
  %quarter = fmul float %half, %half
  %result = call float @llvm.kgpu.min.f32(float %quarter, float 1.0)
  ret float %result
}

; CHECK-LABEL: @variable(
; CHECK: call float @llvm.kgpu.min.f32(float %x, float 5.000000e-01)
define float @variable(float %x) {
  %half = call float @llvm.kgpu.rcp.f32(float 2.0)
  %result = call float @llvm.kgpu.min.f32(float %x, float %half)
  ret float %result
}

; LLVM's passes fold its own intrinsics, whether a module comes from the front end or was read. A
; program got other code if its module had been stored.
; LLVM-LABEL: @power(
; LLVM-NEXT: ret float 8.000000e+00
define float @power() {
  %result = call float @llvm.exp2.f32(float 3.0)
  ret float %result
}

declare float @llvm.exp2.f32(float)
declare float @llvm.kgpu.rcp.f32(float) #0
declare float @llvm.kgpu.min.f32(float, float) #0
attributes #0 = { nounwind readnone }

; Unused calls that depend on other lanes are erased, and so are their operands.
; CHECK-LABEL: @unread(
; CHECK-NEXT: ret void
define void @unread(i32 %x) {
  %sum = call i32 @llvm.kgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 %x)
  %most = call i32 @llvm.kgpu.subgroup.reduce.int.i32(i32 4, i32 0, i32 %sum)
  ret void
}

declare i32 @llvm.kgpu.subgroup.reduce.int.i32(i32, i32, i32) #1
attributes #1 = { nounwind convergent }
