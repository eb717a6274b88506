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

!opencl.kernels = !{!0, !1}
!0 = !{void (i32 addrspace(1)*, i32)* @sum}
!1 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @others}
