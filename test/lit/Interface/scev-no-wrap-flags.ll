; The program promises that the products of -1 and 1 fit into 32 bits. Their
; distance doesn't, so that the second is not below the first.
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
