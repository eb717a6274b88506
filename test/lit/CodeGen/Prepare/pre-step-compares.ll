; RUN: kclc-opt -run=kgpu-codegen-prepare %s | FileCheck %s

; In a short loop, the exit condition uses the induction variable before its increment, so that the
; branch doesn't wait for that.
; CHECK-LABEL: define void @number(
; CHECK: %c = icmp ult i32 %i, 97
; CHECK-NEXT: %next = add nuw i32 %i, 3
define void @number(i32 addrspace(1)* %a) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  store i32 %i, i32 addrspace(1)* %a
  %next = add nuw i32 %i, 3
  %c = icmp ult i32 %next, 100
  br i1 %c, label %loop, label %end
end:
  ret void
}

; CHECK-LABEL: define void @computed(
; CHECK: [[LAST:%.*]] = add i32 %n, -1
; CHECK: %c = icmp eq i32 %i, [[LAST]]
; CHECK-NEXT: %next = add i32 %i, 1
define void @computed(i32 addrspace(1)* %a, i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  store i32 %i, i32 addrspace(1)* %a
  %next = add i32 %i, 1
  %c = icmp eq i32 %n, %next
  br i1 %c, label %end, label %loop
end:
  ret void
}

; In the first iteration, %next is 2, which is below 100,
; but %i is -1, which isn't below 97 as an unsigned integer.
; CHECK-LABEL: define void @wraps(
; CHECK: icmp ult i32 %next, 100
define void @wraps(i32 addrspace(1)* %a) {
entry:
  br label %loop
loop:
  %i = phi i32 [ -1, %entry ], [ %next, %loop ]
  store i32 %i, i32 addrspace(1)* %a
  %next = add i32 %i, 3
  %c = icmp ult i32 %next, 100
  br i1 %c, label %loop, label %end
end:
  ret void
}
