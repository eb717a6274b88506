; The multiplication is nsw, since its results fit into 32 bits. Their difference doesn't, so the
; recurrence must have no nsw flag: the second value would seem to be less than the first one.
; RUN: kclc-opt -analyze -run=scalar-evolution %s | FileCheck %s

; CHECK: %product =
; CHECK-NEXT: {-1500000000,+,-1294967296}<%loop>
define i32 @quotients(i32 %n) {
  br label %loop

loop:
  %sign = phi i32 [ -1, %0 ], [ %next, %loop ]
  %product = mul nsw i32 %sign, 1500000000
  %quotient = sdiv i32 %n, %product
  %next = add nsw i32 %sign, 2
  %again = icmp slt i32 %next, %n
  br i1 %again, label %loop, label %end

end:
  ret i32 %quotient
}
