; Replaces loops that count the bits of an integer one by one.
; RUN: kclc-opt -run=kgpu-bit-loop-idioms %s | FileCheck %s
target triple = "kgpu"

; while (x) { r += x & 1; x >>= 1; }
; CHECK-LABEL: @set(
; CHECK:       %[[BITS:.*]] = call i32 @llvm.ctpop.i32(i32 %x)
; CHECK-NOT:   phi i32 [ %r
; CHECK:       ret i32
define i32 @set(i32 %x) {
start:
  br label %test
test:
  %left = phi i32 [ %x, %start ], [ %next, %body ]
  %r = phi i32 [ 0, %start ], [ %sum, %body ]
  %done = icmp eq i32 %left, 0
  br i1 %done, label %end, label %body
body:
  %bit = and i32 %left, 1
  %sum = add i32 %r, %bit
  %next = lshr i32 %left, 1
  br label %test
end:
  %all = phi i32 [ %r, %test ]
  ret i32 %all
}

; Not replaced: with arithmetic shifts, a negative value ends as -1 and never becomes 0.
; CHECK-LABEL: @signed(
; CHECK-NOT:   call
; CHECK:       ashr
; CHECK-NOT:   call
; CHECK:       ret i32
define i32 @signed(i32 %x) {
start:
  br label %test
test:
  %left = phi i32 [ %x, %start ], [ %next, %body ]
  %r = phi i32 [ 0, %start ], [ %sum, %body ]
  %done = icmp eq i32 %left, -1
  br i1 %done, label %end, label %body
body:
  %bit = and i32 %left, 1
  %sum = add i32 %r, %bit
  %next = ashr i32 %left, 1
  br label %test
end:
  %all = phi i32 [ %r, %test ]
  ret i32 %all
}
