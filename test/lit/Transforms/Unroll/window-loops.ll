; RUN: kclc-opt -run=kgpu-known-trip-counts %s | FileCheck %s

; Loops between two constant distances from a variable end at a constant distance from the start.

; CHECK-LABEL: @window(
; CHECK: [[LAST:%.*]] = add i32 %first, 3
; CHECK: icmp eq i32 %i, [[LAST]]
define void @window(i32 %x, i32* %p) {
  %first = add nsw i32 %x, -1
  %limit = add nsw i32 %x, 1
  br label %loop
loop:
  %i = phi i32 [ %first, %0 ], [ %next, %body ]
  %ends = icmp sgt i32 %i, %limit
  br i1 %ends, label %end, label %body
body:
  store volatile i32 %i, i32* %p
  %next = add nsw i32 %i, 1
  br label %loop
end:
  ret void
}

; Steps may skip the limit.
; CHECK-LABEL: @down(
; CHECK: [[LAST:%.*]] = add i32 %x, -6
; CHECK: icmp ne i32 %i, [[LAST]]
define void @down(i32 %x, i32* %p) {
  %limit = add nsw i32 %x, -5
  br label %loop
loop:
  %i = phi i32 [ %x, %0 ], [ %next, %body ]
  %goes.on = icmp sgt i32 %i, %limit
  br i1 %goes.on, label %body, label %end
body:
  store volatile i32 %i, i32* %p
  %next = add nsw i32 %i, -2
  br label %loop
end:
  ret void
}

; Unsigned limits may wrap: for x = 0, this loop has no iteration.
; CHECK-LABEL: @wrapping(
; CHECK: icmp ugt i32 %i, %limit
define void @wrapping(i32 %x, i32* %p) {
  %first = add i32 %x, -1
  %limit = add i32 %x, 1
  br label %loop
loop:
  %i = phi i32 [ %first, %0 ], [ %next, %body ]
  %ends = icmp ugt i32 %i, %limit
  br i1 %ends, label %end, label %body
body:
  store volatile i32 %i, i32* %p
  %next = add i32 %i, 1
  br label %loop
end:
  ret void
}

; A step down over the limit misses it: this loop runs on.
; CHECK-LABEL: @over(
; CHECK: icmp ne i32 %i, %limit
define void @over(i32 %x, i32* %p) {
  %limit = add nsw i32 %x, -5
  br label %loop
loop:
  %i = phi i32 [ %x, %0 ], [ %next, %body ]
  %goes.on = icmp ne i32 %i, %limit
  br i1 %goes.on, label %body, label %end
body:
  store volatile i32 %i, i32* %p
  %next = add i32 %i, -2
  br label %loop
end:
  ret void
}
