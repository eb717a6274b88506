; RUN: kclc-opt -run=kgpu-codegen-prepare %s | FileCheck %s

; Uses of an induction variable after its loop subtract a step from the incremented value, so that
; both values can share a register.
; CHECK-LABEL: define i32 @number(
; CHECK: end:
; CHECK-NEXT: [[LAST:%.*]] = add i32 %next, -3
; CHECK-NEXT: ret i32 [[LAST]]
define i32 @number(i32 addrspace(1)* %a) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %p = getelementptr i32, i32 addrspace(1)* %a, i32 %i
  %x = load i32, i32 addrspace(1)* %p
  %next = add i32 %i, 3
  %c = icmp eq i32 %x, 0
  br i1 %c, label %end, label %loop
end:
  ret i32 %i
}

; The use may be an LCSSA PHI, which loop passes insert.
; CHECK-LABEL: define i32 @named(
; CHECK: end:
; CHECK-NEXT: [[LAST:%.*]] = add i32 %next, -1
; CHECK-NEXT: ret i32 [[LAST]]
define i32 @named(i32 addrspace(1)* %a) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %p = getelementptr i32, i32 addrspace(1)* %a, i32 %i
  %x = load i32, i32 addrspace(1)* %p
  %next = add i32 %i, 1
  %c = icmp eq i32 %x, 0
  br i1 %c, label %end, label %loop
end:
  %last = phi i32 [ %i, %loop ]
  ret i32 %last
}

; The incremented pointer is already in the register that the access needs.
; CHECK-LABEL: define void @address(
; CHECK: end:
; CHECK-NEXT: store i32 1, i32 addrspace(1)* %next
define void @address(i32 addrspace(1)* %a) {
entry:
  br label %loop
loop:
  %p = phi i32 addrspace(1)* [ %a, %entry ], [ %next, %loop ]
  %x = load i32, i32 addrspace(1)* %p
  %next = getelementptr i32, i32 addrspace(1)* %p, i32 1
  %c = icmp eq i32 %x, 0
  br i1 %c, label %end, label %loop
end:
  store i32 1, i32 addrspace(1)* %next
  ret void
}

; The exit block has another predecessor, with another value.
; CHECK-LABEL: define i32 @joined(
; CHECK: phi i32 [ 0, %entry ], [ %i, %loop ]
define i32 @joined(i32 addrspace(1)* %a, i1 %b) {
entry:
  br i1 %b, label %loop, label %end
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  store i32 %i, i32 addrspace(1)* %a
  %next = add i32 %i, 1
  %x = load i32, i32 addrspace(1)* %a
  %c = icmp eq i32 %x, 0
  br i1 %c, label %end, label %loop
end:
  %r = phi i32 [ 0, %entry ], [ %i, %loop ]
  ret i32 %r
}
