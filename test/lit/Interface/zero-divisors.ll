; A divisor that is 0 or a constant has the quotient of that constant. 64-bit divisions by a
; selected constant are expanded to such divisions of words.
; RUN: kclc-opt -run=early-cse %s | FileCheck %s
target triple = "kgpu"

; CHECK-LABEL: @share(
; CHECK: ret i32 25
define i32 @share(i1 %c) {
  %n = select i1 %c, i32 0, i32 4
  %share = udiv i32 100, %n
  ret i32 %share
}
