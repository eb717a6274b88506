; RUN: kclc-opt -run=kgpu-early-promotion %s | FileCheck %s

; Variables with several stores aren't promoted yet: a PHI would hide the width of the addition.
; CHECK-LABEL: @sum(
; CHECK-NEXT: entry:
; CHECK-NEXT: %total = alloca i8
; CHECK-NOT: alloca
; CHECK: add i8 %old, %n
define i8 @sum(i8 %n, i1 %more) {
entry:
  %total = alloca i8
  %once = alloca i8
  store i8 %n, i8* %once
  store i8 0, i8* %total
  br label %loop
loop:
  %old = load i8, i8* %total
  %step = load i8, i8* %once
  %new = add i8 %old, %step
  store i8 %new, i8* %total
  br i1 %more, label %loop, label %exit
exit:
  %result = load i8, i8* %total
  ret i8 %result
}

; A variable that is only loaded for a PHI isn't promoted,
; since its load would sink into that side of the branch.
; CHECK-LABEL: @choice(
; CHECK-NEXT: entry:
; CHECK-NEXT: %y = alloca i32
; CHECK-NOT: alloca
define i32 @choice(i32 %n, i32* %p, i1 %first) {
entry:
  %x = alloca i32
  %y = alloca i32
  %read = load i32, i32* %p
  store i32 %read, i32* %y
  store i32 %n, i32* %x
  %test = load i32, i32* %x
  %positive = icmp sgt i32 %test, 0
  br i1 %positive, label %end, label %other
other:
  %chosen = load i32, i32* %y
  br label %end
end:
  %result = phi i32 [ %test, %entry ], [ %chosen, %other ]
  ret i32 %result
}
