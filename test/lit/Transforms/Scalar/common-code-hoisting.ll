; RUN: kclc-opt -run=kgpu-common-code-hoisting %s | FileCheck %s

; Both branches may use the address: it is computed once, in the common dominator.
define void @twice(i32 %n, i32 %m, i1 %a, i1 %b) {
; CHECK-LABEL: @twice(
; CHECK-NEXT: entry:
; CHECK-NEXT: %row = mul i32 %n, %m
; CHECK-NEXT: %byte = shl i32 %row, 2
; CHECK-NOT: mul
; CHECK-NOT: shl
entry:
  br i1 %a, label %first, label %middle
first:
  %row = mul nsw i32 %n, %m
  %byte = shl i32 %row, 2
  call void @use(i32 %byte)
  br label %middle
middle:
  br i1 %b, label %second, label %end
second:
  %same.row = mul i32 %n, %m
  %same.byte = shl i32 %same.row, 2
  call void @use(i32 %same.byte)
  br label %end
end:
  ret void
}

; Not hoisted: only one of both sides is executed. The
; AND is free, since it is part of the comparison.
define void @once(i32 %n, i32 %m, i1 %a) {
; CHECK-LABEL: @once(
; CHECK-NEXT: entry:
; CHECK-NEXT: br
; CHECK: and
; CHECK: and
entry:
  br i1 %a, label %first, label %second
first:
  %row = mul i32 %n, %m
  call void @use(i32 %row)
  br label %end
second:
  %same.row = mul i32 %n, %m
  call void @use(i32 %same.row)
  br label %end
end:
  %bit = and i32 %n, 1
  %odd = icmp eq i32 %bit, 0
  br i1 %odd, label %then, label %done
then:
  %same.bit = and i32 %n, 1
  %same.odd = icmp eq i32 %same.bit, 0
  call void @test(i1 %same.odd)
  br label %done
done:
  ret void
}

; Instructions after a loop aren't hoisted into it, even if it has two exits.
define void @behind(i32 %n, i32 %m, i1 %a) {
; CHECK-LABEL: @behind(
; CHECK: loop:
; CHECK-NEXT: br
; CHECK: next:
; CHECK-NEXT: br
entry:
  br label %loop
loop:
  br i1 %a, label %first, label %next
next:
  br i1 %a, label %loop, label %second
first:
  %row = mul i32 %n, %m
  call void @use(i32 %row)
  br label %second
second:
  %same.row = mul i32 %n, %m
  call void @use(i32 %same.row)
  ret void
}

; Only one lane executes the preamble, so the other lanes can't use its values.
define void @main(i32 %n, i1 %a) {
; CHECK-LABEL: @main(
; CHECK: add
; CHECK: add
entry:
  br i1 %a, label %early, label %last
early:
  %sum = add i32 %n, 3
  call void @use(i32 %sum)
  br label %last
last:
  call void @llvm.kgpu.preamble.end(i32 0)
  br label %start
start:
  %same.sum = add i32 %n, 3
  call void @use(i32 %same.sum)
  ret void
}

declare void @use(i32)
declare void @test(i1)
declare void @llvm.kgpu.preamble.end(i32)
