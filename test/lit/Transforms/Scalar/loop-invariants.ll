; RUN: kclc-opt -run=kgpu-loop-invariants %s | FileCheck %s

@table = external addrspace(6) constant i32

; What moves keeps its metadata: it says where constant registers hold the data.
define i32 @sum(i32 %n, i32 %m) {
; CHECK: entry:
; CHECK-NEXT: %square = mul i32 %m, %m
; CHECK-NEXT: %data = load i32, i32 addrspace(6)* @table, align 4, !promote.to.buffer !0
; CHECK-NEXT: br label %loop
entry:
  br label %loop

; A division stays where its block may not run; getone asks in every round.
; CHECK: loop:
; CHECK: call i1 @llvm.kgpu.getone()
; CHECK-NEXT: br
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %back ]
  %square = mul i32 %m, %m
  %first = call i1 @llvm.kgpu.getone()
  %last = mul i32 %i, %square
  br i1 %first, label %then, label %back

; CHECK: then:
; CHECK-NEXT: udiv
then:
  %quotient = udiv i32 %m, %n
  %data = load i32, i32 addrspace(6)* @table, align 4, !promote.to.buffer !0
  %both = add i32 %data, %quotient
  br label %back

; CHECK: back:
back:
  %step = phi i32 [ %both, %then ], [ 1, %loop ]
  %next = add i32 %i, %step
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %done

; CHECK: done:
; CHECK-NEXT: %last = mul i32 %i, %square
done:
  ret i32 %last
}

declare i1 @llvm.kgpu.getone()

!0 = !{i32 12, i32 1, i32 0}
