; Widens 16-bit induction variables that can't wrap, if they are only extended.
; RUN: kclc-opt -run=kgpu-widen-inductions %s | FileCheck %s
; RUN: kclc-opt -run=kgpu-widen-inductions -indvars-widen-indvars=0 %s | FileCheck %s --check-prefix=NARROW
target triple = "kgpu"

; The index of the first 7. Only the result is truncated.
; CHECK-LABEL: @search(
; CHECK:       phi i32
; CHECK-NOT:   i16
; CHECK:       trunc i32 %{{.*}} to i16
; NARROW-LABEL: @search(
; NARROW:       phi i16
define void @search(i32* %p, i16* %result) {
start:
  br label %loop
loop:
  %i = phi i16 [ 0, %start ], [ %next, %latch ]
  %index = sext i16 %i to i32
  %at = getelementptr i32, i32* %p, i32 %index
  %word = load i32, i32* %at
  %found = icmp eq i32 %word, 7
  br i1 %found, label %end, label %latch
latch:
  %next = add i16 %i, 1
  %more = icmp slt i16 %next, 100
  br i1 %more, label %loop, label %end
end:
  %last = phi i16 [ %i, %loop ], [ -1, %latch ]
  store i16 %last, i16* %result
  ret void
}

; Wraps from 32767 to -32768.
; CHECK-LABEL: @wraps(
; CHECK:       phi i16
define void @wraps(i32* %p) {
start:
  br label %loop
loop:
  %i = phi i16 [ 32000, %start ], [ %next, %loop ]
  %index = sext i16 %i to i32
  store volatile i32 %index, i32* %p
  %next = add i16 %i, 1
  %more = icmp ne i16 %next, -32000
  br i1 %more, label %loop, label %end
end:
  ret void
}

; A 16-bit multiplication is cheaper.
; CHECK-LABEL: @square(
; CHECK:       phi i16
define void @square(i32* %p) {
start:
  br label %loop
loop:
  %i = phi i16 [ 0, %start ], [ %next, %loop ]
  %index = sext i16 %i to i32
  %square = mul i32 %index, %index
  store volatile i32 %square, i32* %p
  %next = add i16 %i, 1
  %more = icmp slt i16 %next, 100
  br i1 %more, label %loop, label %end
end:
  ret void
}
