; Simplifies divisions by the ranges of their operands, which may depend on themselves in a loop.
; RUN: kclc-opt -run=kgpu-simplify-divisions,instcombine %s | FileCheck %s
target triple = "kgpu"

; CHECK-LABEL: @checksum(
; CHECK-NOT:   urem
; CHECK:       call i32 @llvm.umin.i32
; CHECK-NOT:   urem
; CHECK:       ret
define i32 @checksum(i8* %p, i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %a = phi i32 [ 1, %entry ], [ %r, %loop ]
  %byte = load i8, i8* %p
  %wide = zext i8 %byte to i32
  %s = add i32 %a, %wide
  %r = urem i32 %s, 65521
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %end
end:
  ret i32 %r
}

; The first value may be larger.
; CHECK-LABEL: @any_start(
; CHECK:       urem
define i32 @any_start(i32 %start, i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %a = phi i32 [ %start, %entry ], [ %r, %loop ]
  %s = add i32 %a, 5
  %r = urem i32 %s, 65521
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %end
end:
  ret i32 %r
}

; An index in a ring buffer of variable length, which may be negative.
; CHECK-LABEL: @ring(
; CHECK-NOT:   srem
; CHECK:       call i32 @llvm.abs.i32
; CHECK-NOT:   srem
; CHECK:       ret
define i32 @ring(i32 %length, i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %head = phi i32 [ 0, %entry ], [ %r, %loop ]
  %s = add nsw i32 %head, 1
  %r = srem i32 %s, %length
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %end
end:
  ret i32 %r
}

; The last length may have been larger.
; CHECK-LABEL: @other_length(
; CHECK:       urem
define i32 @other_length(i32* %lengths, i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %head = phi i32 [ 0, %entry ], [ %r, %loop ]
  %length = load volatile i32, i32* %lengths
  %s = add i32 %head, 1
  %r = urem i32 %s, %length
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %end
end:
  ret i32 %r
}

; Neither end of a binary search is negative where their middle is computed.
; CHECK-LABEL: @search(
; CHECK-NOT:   sdiv
; CHECK:       lshr i32 %sum, 1
; CHECK:       ret
define i32 @search(i32* %p, i32 %n, i32 %key) {
entry:
  br label %header
header:
  %low = phi i32 [ 0, %entry ], [ %new.low, %body ]
  %high = phi i32 [ %n, %entry ], [ %new.high, %body ]
  %more = icmp slt i32 %low, %high
  br i1 %more, label %body, label %end
body:
  %sum = add nsw i32 %low, %high
  %middle = sdiv i32 %sum, 2
  %q = getelementptr i32, i32* %p, i32 %middle
  %v = load i32, i32* %q
  %less = icmp slt i32 %v, %key
  %after = add nsw i32 %middle, 1
  %new.low = select i1 %less, i32 %after, i32 %low
  %new.high = select i1 %less, i32 %high, i32 %middle
  br label %header
end:
  ret i32 %low
}

; The difference of the largest and the smallest of three bytes isn't negative, and its product fits
; into 16 bits.
; CHECK-LABEL: @saturation(
; CHECK:       udiv i16
define i32 @saturation(i8 %a, i8 %b, i8 %c) {
  %r = zext i8 %a to i32
  %g = zext i8 %b to i32
  %l = zext i8 %c to i32
  %rg = icmp sgt i32 %r, %g
  %m0 = select i1 %rg, i32 %r, i32 %g
  %n0 = select i1 %rg, i32 %g, i32 %r
  %m1 = icmp sgt i32 %m0, %l
  %most = select i1 %m1, i32 %m0, i32 %l
  %n1 = icmp slt i32 %n0, %l
  %least = select i1 %n1, i32 %n0, i32 %l
  %d = sub nsw i32 %most, %least
  %p = mul nsw i32 %d, 255
  %q = sdiv i32 %p, %most
  ret i32 %q
}

; The distance of the elements that a step of a Fourier transform combines.
; CHECK-LABEL: @distance(
; CHECK-NOT:   {{(div|rem)}} i32
; CHECK:       ret
define i32 @distance(i32 %id) {
entry:
  %x = and i32 %id, 255
  br label %loop
loop:
  %length = phi i32 [ 2, %entry ], [ %next, %loop ]
  %sum = phi i32 [ 0, %entry ], [ %s2, %loop ]
  %half = sdiv i32 %length, 2
  %q = sdiv i32 %x, %half
  %r = srem i32 %x, %half
  %s1 = xor i32 %sum, %q
  %s2 = add i32 %s1, %r
  %next = shl i32 %length, 1
  %more = icmp sle i32 %next, 256
  br i1 %more, label %loop, label %end
end:
  ret i32 %s2
}

; The sum of the halves of a 64-bit value has the same remainder by factors of 2^32 - 1.
; CHECK-LABEL: @halves(
; CHECK-NOT:   urem i64
; CHECK:       urem i32 %{{.*}}, 65537
define i64 @halves(i64 %x) {
  %r = urem i64 %x, 65537
  ret i64 %r
}

; The first index may be negative before the length is added.
; CHECK-LABEL: @positive(
; CHECK:       srem
; CHECK-NOT:   rem
; CHECK:       ret
define i32 @positive(i32 %x) {
  %r = srem i32 %x, 1021
  %below = icmp slt i32 %r, 0
  %sum = add nsw i32 %r, 1021
  %start = select i1 %below, i32 %sum, i32 %r
  %next = add nsw i32 %start, 1
  %wrapped = srem i32 %next, 1021
  ret i32 %wrapped
}
