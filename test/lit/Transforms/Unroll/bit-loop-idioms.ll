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

; while (p < n) p *= 2;
; CHECK-LABEL: @doubled(
; CHECK:       call i32 @llvm.ctlz.i32(
; CHECK-NOT:   br i1
; CHECK:       ret i32
define i32 @doubled(i32 %n) {
start:
  br label %test
test:
  %p = phi i32 [ 1, %start ], [ %double, %body ]
  %small = icmp ult i32 %p, %n
  br i1 %small, label %body, label %end
body:
  %double = shl i32 %p, 1
  br label %test
end:
  %power = phi i32 [ %p, %test ]
  ret i32 %power
}

; for (i = 0; i < n; i++) { r = r << 1 | x & 1; x >>= 1; }
; CHECK-LABEL: @reversed(
; CHECK:       call i32 @llvm.bitreverse.i32(i32 %x)
; CHECK-NOT:   br i1
; CHECK:       ret i32
define i32 @reversed(i32 %x, i32 %n) {
start:
  br label %test
test:
  %i = phi i32 [ 0, %start ], [ %i1, %body ]
  %left = phi i32 [ %x, %start ], [ %next, %body ]
  %r = phi i32 [ 0, %start ], [ %appended, %body ]
  %more = icmp slt i32 %i, %n
  br i1 %more, label %body, label %end
body:
  %shifted = shl i32 %r, 1
  %bit = and i32 %left, 1
  %appended = or i32 %shifted, %bit
  %next = lshr i32 %left, 1
  %i1 = add nuw nsw i32 %i, 1
  br label %test
end:
  %all = phi i32 [ %r, %test ]
  ret i32 %all
}
