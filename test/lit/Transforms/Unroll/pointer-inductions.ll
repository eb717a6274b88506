; Replaces a pointer that is an induction variable with an index.
; RUN: kclc-opt -run=kgpu-pointer-inductions,instcombine %s | FileCheck %s
target datalayout = "e-p:32:32-p1:64:64"
target triple = "kgpu_64"

; CHECK-LABEL: @sum(
; CHECK:       loop:
; CHECK-NEXT:    phi i32 [ 0, %start ]
; CHECK-NOT:     phi i32 addrspace(1)*
; CHECK:         icmp slt i32 %{{.*}}, %n
define void @sum(i32 addrspace(1)* %from, i32 %n) {
start:
  %end = getelementptr inbounds i32, i32 addrspace(1)* %from, i32 %n
  br label %loop
loop:
  %p = phi i32 addrspace(1)* [ %from, %start ], [ %next, %loop ]
  store i32 0, i32 addrspace(1)* %p
  %next = getelementptr inbounds i32, i32 addrspace(1)* %p, i32 1
  %more = icmp ult i32 addrspace(1)* %next, %end
  br i1 %more, label %loop, label %exit
exit:
  ret void
}

; Not replaced: the distance between two buffers is unknown.
; CHECK-LABEL: @others(
; CHECK:       loop:
; CHECK-NEXT:    %p = phi i32 addrspace(1)*
define void @others(i32 addrspace(1)* %from, i32 addrspace(1)* %end) {
start:
  br label %loop
loop:
  %p = phi i32 addrspace(1)* [ %from, %start ], [ %next, %loop ]
  store i32 0, i32 addrspace(1)* %p
  %next = getelementptr inbounds i32, i32 addrspace(1)* %p, i32 1
  %more = icmp ult i32 addrspace(1)* %next, %end
  br i1 %more, label %loop, label %exit
exit:
  ret void
}

; Bytes may be more than 2 GB from the start. Nothing limits the distance here,
; and the pitch of the rows may be negative: 32 bits aren't enough.
; CHECK-LABEL: @rows(
; CHECK:       loop:
; CHECK-NEXT:    %[[I:.*]] = phi i64 [ 0, %start ]
; CHECK:         getelementptr inbounds i8, i8 addrspace(1)* %from, i64 %[[I]]
; CHECK:         add nsw i64 %[[I]], %step
define void @rows(i8 addrspace(1)* %from, i32 %pitch, i32 %n) {
start:
  %step = sext i32 %pitch to i64
  br label %loop
loop:
  %p = phi i8 addrspace(1)* [ %from, %start ], [ %next, %loop ]
  %y = phi i32 [ 0, %start ], [ %y.next, %loop ]
  store i8 0, i8 addrspace(1)* %p
  %next = getelementptr inbounds i8, i8 addrspace(1)* %p, i64 %step
  %y.next = add i32 %y, 1
  %more = icmp slt i32 %y.next, %n
  br i1 %more, label %loop, label %exit
exit:
  ret void
}

; They are if the pointer only moves up: the index is unsigned.
; CHECK-LABEL: @up(
; CHECK:       loop:
; CHECK-NEXT:    %[[I:.*]] = phi i32 [ 0, %start ]
; CHECK:         zext i32 %[[I]] to i64
; CHECK:         add nuw i32 %[[I]], %pitch
define void @up(i8 addrspace(1)* %from, i32 %pitch, i32 %n) {
start:
  %step = zext i32 %pitch to i64
  br label %loop
loop:
  %p = phi i8 addrspace(1)* [ %from, %start ], [ %next, %loop ]
  %y = phi i32 [ 0, %start ], [ %y.next, %loop ]
  store i8 0, i8 addrspace(1)* %p
  %next = getelementptr inbounds i8, i8 addrspace(1)* %p, i64 %step
  %y.next = add i32 %y, 1
  %more = icmp slt i32 %y.next, %n
  br i1 %more, label %loop, label %exit
exit:
  ret void
}

!opencl.kernels = !{!0, !1, !2, !3}
!0 = !{void (i32 addrspace(1)*, i32)* @sum}
!1 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @others}
!2 = !{void (i8 addrspace(1)*, i32, i32)* @rows}
!3 = !{void (i8 addrspace(1)*, i32, i32)* @up}
