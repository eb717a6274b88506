; Fully unrolls the outer of two loops if its induction
; variable determines the trip count of the inner one.
; RUN: kclc-opt -run=triangular-loops %s | FileCheck %s
target triple = "kgpu"

; for (int i = 0; i < 3; i++)
;   for (int k = i; k < 4; k++)
; CHECK-LABEL: @triangle(
; CHECK-NOT:   %i = phi
; CHECK:       phi i32 [ 0,
; CHECK:       phi i32 [ 1,
; CHECK:       phi i32 [ 2,
define void @triangle(i32* %p) {
start:
  br label %outer
outer:
  %i = phi i32 [ 0, %start ], [ %i1, %latch ]
  br label %inner
inner:
  %k = phi i32 [ %i, %outer ], [ %k1, %inner ]
  %at = getelementptr i32, i32* %p, i32 %k
  store volatile i32 %i, i32* %at
  %k1 = add nuw nsw i32 %k, 1
  %more = icmp ult i32 %k1, 4
  br i1 %more, label %inner, label %latch
latch:
  %i1 = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %i1, 3
  br i1 %again, label %outer, label %end
end:
  ret void
}

; Not unrolled: both trip counts are constant, which LLVM's own pass handles.
; CHECK-LABEL: @square(
; CHECK:       %i = phi i32
; CHECK:       %k = phi i32
define void @square(i32* %p) {
start:
  br label %outer
outer:
  %i = phi i32 [ 0, %start ], [ %i1, %latch ]
  br label %inner
inner:
  %k = phi i32 [ 0, %outer ], [ %k1, %inner ]
  %at = getelementptr i32, i32* %p, i32 %k
  store volatile i32 %i, i32* %at
  %k1 = add nuw nsw i32 %k, 1
  %more = icmp ult i32 %k1, 4
  br i1 %more, label %inner, label %latch
latch:
  %i1 = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %i1, 3
  br i1 %again, label %outer, label %end
end:
  ret void
}
