; RUN: kclc-opt -run=kgpu-codegen-prepare %s | FileCheck %s

; Reassociates chains of additions, as in the rounds of hash functions, so that each operand is
; followed by as few additions as possible.

; Operands that are available early are added first.
; CHECK-LABEL: @late(
; CHECK: [[EARLY:%.*]] = add i32 %a, %b
; CHECK: call i32 @llvm.kgpu.sad.i32(i32 [[EARLY]], i32 %x, i32 %y, i32 0)
define i32 @late(i32 %a, i32 %b, i32 %c, i32 %d) {
  %m = xor i32 %c, %d
  %x = mul i32 %m, %c
  %y = mul i32 %m, %d
  %s = add i32 %x, %y
  %t = add i32 %s, %a
  %u = add i32 %t, %b
  ret i32 %u
}

; Both shifts of a rotation are available before their OR, so they are separate addends.
; CHECK-LABEL: @rotated(
; CHECK: call i32 @llvm.kgpu.sad.i32(i32 %b, i32 %high, i32 %low, i32 0)
define i32 @rotated(i32 %a, i32 %b) {
  %high = shl i32 %a, 7
  %low = lshr i32 %a, 25
  %r = or i32 %high, %low
  %s = add i32 %r, %b
  ret i32 %s
}

; So are the bits of %c and %d in a bitwise select by %a.
; CHECK-LABEL: @chosen(
; CHECK-DAG: [[SUM:%.*]] = add i32 %b, %e
; CHECK-DAG: [[C:%.*]] = and i32 %c, %a
; CHECK-DAG: [[NOT:%.*]] = xor i32 %a, -1
; CHECK-DAG: [[D:%.*]] = and i32 %d, [[NOT]]
; CHECK: call i32 @llvm.kgpu.sad.i32(i32 [[SUM]], i32 [[C]], i32 [[D]], i32 0)
define i32 @chosen(i32 %a, i32 %b, i32 %c, i32 %d, i32 %e) {
  %x = xor i32 %c, %d
  %y = and i32 %x, %a
  %z = xor i32 %y, %d
  %s = add i32 %z, %b
  %t = add i32 %s, %e
  ret i32 %t
}

; Memory instructions can add a constant to the address, so it remains the last addend.
; CHECK-LABEL: @constant(
; CHECK-NOT: call
; CHECK: ret
define i32 @constant(i32 %a, i32 %b, i32 %c) {
  %x = mul i32 %a, %b
  %s = add i32 %x, %b
  %t = add i32 %s, %c
  %u = add i32 %t, 5
  ret i32 %u
}

; That doesn't apply to large constants, as in hash functions.
; CHECK-LABEL: @round(
; CHECK: [[EARLY:%.*]] = add i32 %{{[bc]}}, %{{[bc]}}
; CHECK: call i32 @llvm.kgpu.sad.i32(i32 123456789, i32 [[EARLY]], i32 %x, i32 0)
define i32 @round(i32 %a, i32 %b, i32 %c) {
  %x = mul i32 %a, %b
  %s = add i32 %x, %b
  %t = add i32 %s, %c
  %u = add i32 %t, 123456789
  ret i32 %u
}
