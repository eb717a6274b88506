; In unreachable code, a vector may be its own operand:
; the search for changed elements must terminate.
; RUN: kclc-opt -run=kgpu-narrow-vector-stores %s | FileCheck %s
; CHECK-LABEL: @unreached(
; CHECK: store <4 x i32> %v
define void @unreached(<4 x i32>* %p) {
  ret void
loop:
  %v = insertelement <4 x i32> %v, i32 1, i32 0
  store <4 x i32> %v, <4 x i32>* %p
  br label %loop
}
