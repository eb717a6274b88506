; RUN: kclc-opt -run=kgpu-metadata-licm %s | FileCheck %s

@table = external addrspace(6) constant i32

; Hoisted loads keep the metadata that specifies their constant registers.
define i32 @sum(i32 %n, i32 %m) {
; CHECK: entry:
; CHECK-NEXT: %square = mul i32 %m, %m
; CHECK-NEXT: %data = load i32, i32 addrspace(6)* @table, align 4, !promote.to.buffer !0
; CHECK-NEXT: br label %loop
entry:
  br label %loop

; A division in a conditional block stays there, and getone is convergent.
; CHECK: loop:
; CHECK: call i1 @llvm.kgpu.getone()
; CHECK-NEXT: %last = mul i32 %i, %square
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
; CHECK-NEXT: ret i32 %last
done:
  ret i32 %last
}

; The sums and their loads are dead. While they are erased, the address must not become undef. The
; inner loop is irreducible.
; CHECK-LABEL: define void @unread(
; CHECK-NOT: load
; CHECK-NOT: undef
; CHECK: ret void
define void @unread(i32 addrspace(1)* %data, i32 %n, i1 %late) {
entry:
  br label %loop

loop:
  %i = phi i32 [ 0, %entry ], [ %next, %back ]
  %place = phi i32 [ 7, %entry ], [ %nextplace, %back ]
  %sum = phi i32 [ 0, %entry ], [ %added, %back ]
  br i1 %late, label %second, label %first

first:
  %k1 = phi i32 [ 2, %loop ], [ %less, %second ]
  %sum1 = phi i32 [ %sum, %loop ], [ %added, %second ]
  br label %second

second:
  %k2 = phi i32 [ 2, %loop ], [ %k1, %first ]
  %sum2 = phi i32 [ %sum, %loop ], [ %sum1, %first ]
  %p = getelementptr i32, i32 addrspace(1)* %data, i32 %place
  %x = load i32, i32 addrspace(1)* %p, align 4
  %added = add i32 %sum2, %x
  %less = add i32 %k2, -1
  %more = icmp sgt i32 %k2, 1
  br i1 %more, label %first, label %back

back:
  %nextplace = add i32 %place, -1
  %next = add i32 %i, 1
  %again = icmp ult i32 %next, %n
  br i1 %again, label %loop, label %done

done:
  ret void
}

declare i1 @llvm.kgpu.getone()

!0 = !{i32 12, i32 1, i32 0}
