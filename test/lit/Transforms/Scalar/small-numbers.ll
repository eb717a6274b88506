; Narrows divisions to 16 bits if both operands fit.
; RUN: kclc-opt -run=ScalarSizeReduction,instcombine %s | FileCheck %s

; CHECK-LABEL: @quotient(
; CHECK:       %x = zext i16 %a to i32
; CHECK:       urem i16
; CHECK:       udiv i16
; CHECK-NOT:   udiv i32
; CHECK:       ret i32
define i32 @quotient(i16 %a, i8 %b, i32 %c) {
  %x = zext i16 %a to i32
  %y = zext i8 %b to i32
  %d = add i32 %y, 1
  %m = and i32 %c, 4095
  %r = urem i32 %m, %d
  %t = mul i32 %r, %y
  %q = udiv i32 %t, %d
  %s = add i32 %q, %x
  ret i32 %s
}

; Not narrowed: negative operands of an unsigned division need their upper half, and the quotient
; -32768 / -1 doesn't fit into 16 bits.
; CHECK-LABEL: @negative(
; CHECK:       udiv i32
; CHECK:       srem i32
define i32 @negative(i16 %a, i16 %b) {
  %x = sext i16 %a to i32
  %y = sext i16 %b to i32
  %s = add i32 %x, 1
  %q = udiv i32 %s, %y
  %r = srem i32 %x, %y
  %t = add i32 %q, %r
  ret i32 %t
}

; A signed division of values that aren't negative saves as much as an unsigned one, which replaces
; it: 65535 isn't negative in 32 bits.
; CHECK-LABEL: @signed(
; CHECK:       udiv i16
; CHECK:       urem i16
; CHECK-NOT:   {{(div|rem)}} i32
; CHECK:       ret i32
define i32 @signed(i32 %a, i32 %b) {
  %x = and i32 %a, 65535
  %y = and i32 %b, 65535
  %q = sdiv i32 %x, %y
  %r = srem i32 %x, %y
  %s = shl i32 %q, 16
  %t = add i32 %s, %r
  ret i32 %t
}

; Additions alone aren't worth the conversions.
; CHECK-LABEL: @sums(
; CHECK-NOT:   add i16
define i32 @sums(i8 %a, i8 %b, i32 %c, i32 %d) {
  %x = zext i8 %a to i32
  %y = zext i8 %b to i32
  %s = add i32 %x, %y
  %r = urem i32 %c, %d
  %t = add i32 %s, %r
  ret i32 %t
}

; The maximum of two 16-bit values is a 16-bit value, too.
; CHECK-LABEL: @larger(
; CHECK:       %[[M:.*]] = call i16 @llvm.kgpu.umax.i16(
; CHECK:       zext i16 %[[M]] to i32
define i32 @larger(i32 %a, i32 %b, i32 %c) {
  %x = and i32 %a, 65535
  %y = and i32 %b, 65535
  %z = and i32 %c, 32767
  %q = udiv i32 %x, %z
  %m = call i32 @llvm.kgpu.umax.i32(i32 %x, i32 %y)
  %s = add i32 %m, %q
  ret i32 %s
}

declare i32 @llvm.kgpu.umax.i32(i32, i32)

; An expression that begins and ends with bytes needs no conversions.
; CHECK-LABEL: @mean(
; CHECK:       add {{.*}}i16
; CHECK:       udiv i16
; CHECK-NOT:   i32
define i8 @mean(i8 %a, i8 %b, i8 %c) {
  %x = zext i8 %a to i32
  %y = zext i8 %b to i32
  %z = zext i8 %c to i32
  %s = add i32 %x, %y
  %t = add i32 %s, %z
  %q = sdiv i32 %t, 3
  %r = trunc i32 %q to i8
  ret i8 %r
}
