; Carries elements that a loop selects by their index, instead of loading them again.
; RUN: kclc-opt -run=kgpu-selected-elements %s | FileCheck %s
target triple = "kgpu"

; if (a[j] < a[best]) best = j;
; CHECK-LABEL: @least(
; CHECK:       start:
; CHECK:         %[[FIRST:.*]] = load i32
; CHECK:       loop:
; CHECK:         phi i32 [ %[[FIRST]], %start ], [ %[[NEXT:.*]], %loop ]
; CHECK:         %x = load
; CHECK-NOT:     load
; CHECK:         %[[NEXT]] = select i1 %less, i32 %x, i32
; CHECK:       ret
define i32 @least(i32 addrspace(1)* %a, i32 %n) {
start:
  br label %loop
loop:
  %j = phi i32 [ 1, %start ], [ %j.next, %loop ]
  %best = phi i32 [ 0, %start ], [ %next, %loop ]
  %p = getelementptr i32, i32 addrspace(1)* %a, i32 %j
  %x = load i32, i32 addrspace(1)* %p
  %q = getelementptr i32, i32 addrspace(1)* %a, i32 %best
  %y = load i32, i32 addrspace(1)* %q
  %less = icmp slt i32 %x, %y
  %next = select i1 %less, i32 %j, i32 %best
  %j.next = add i32 %j, 1
  %more = icmp slt i32 %j.next, %n
  br i1 %more, label %loop, label %end
end:
  ret i32 %next
}

; Not carried: the store may change the element.
; CHECK-LABEL: @changed(
; CHECK:       loop:
; CHECK:         load
; CHECK:         load
; CHECK:       ret
define i32 @changed(i32 addrspace(1)* %a, i32 addrspace(1)* %b, i32 %n) {
start:
  br label %loop
loop:
  %j = phi i32 [ 1, %start ], [ %j.next, %loop ]
  %best = phi i32 [ 0, %start ], [ %next, %loop ]
  %p = getelementptr i32, i32 addrspace(1)* %a, i32 %j
  %x = load i32, i32 addrspace(1)* %p
  %q = getelementptr i32, i32 addrspace(1)* %a, i32 %best
  %y = load i32, i32 addrspace(1)* %q
  %less = icmp slt i32 %x, %y
  %next = select i1 %less, i32 %j, i32 %best
  store i32 %j, i32 addrspace(1)* %b
  %j.next = add i32 %j, 1
  %more = icmp slt i32 %j.next, %n
  br i1 %more, label %loop, label %end
end:
  ret i32 %next
}

; Not carried: the first iteration may not load the element, whose address may be invalid.
; CHECK-LABEL: @masked(
; CHECK:       start:
; CHECK-NOT:     load
; CHECK:       test:
; CHECK:         load
; CHECK:         load
; CHECK:       ret
define i32 @masked(i32 addrspace(1)* %a, i32 %first, i32 %mask, i32 %n) {
start:
  br label %loop
loop:
  %j = phi i32 [ 1, %start ], [ %j.next, %latch ]
  %best = phi i32 [ %first, %start ], [ %next, %latch ]
  %bit = and i32 %mask, %j
  %skip = icmp eq i32 %bit, 0
  br i1 %skip, label %latch, label %test
test:
  %p = getelementptr i32, i32 addrspace(1)* %a, i32 %j
  %x = load i32, i32 addrspace(1)* %p
  %q = getelementptr i32, i32 addrspace(1)* %a, i32 %best
  %y = load i32, i32 addrspace(1)* %q
  %less = icmp slt i32 %x, %y
  %chosen = select i1 %less, i32 %j, i32 %best
  br label %latch
latch:
  %next = phi i32 [ %best, %loop ], [ %chosen, %test ]
  %j.next = add i32 %j, 1
  %more = icmp slt i32 %j.next, %n
  br i1 %more, label %loop, label %end
end:
  ret i32 %next
}

; a[i] < a[j] ? a[j] : a[i]
; CHECK-LABEL: @larger(
; CHECK:         %x = load
; CHECK:         %y = load
; CHECK-NOT:     load
; CHECK:         %[[LARGER:.*]] = select i1 %less, i32 %y, i32 %x
; CHECK:         ret i32 %[[LARGER]]
define i32 @larger(i32 addrspace(3)* %a, i32 %i, i32 %j) {
  %p = getelementptr i32, i32 addrspace(3)* %a, i32 %i
  %x = load i32, i32 addrspace(3)* %p
  %q = getelementptr i32, i32 addrspace(3)* %a, i32 %j
  %y = load i32, i32 addrspace(3)* %q
  %less = icmp slt i32 %x, %y
  %k = select i1 %less, i32 %j, i32 %i
  %r = getelementptr i32, i32 addrspace(3)* %a, i32 %k
  %z = load i32, i32 addrspace(3)* %r
  ret i32 %z
}
