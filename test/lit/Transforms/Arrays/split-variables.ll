; Bytes that a variable index can reach move to a variable of their own, so that SROA can promote the
; others.
; RUN: kclc-opt -run=kgpu-split-variables,sroa %s | FileCheck %s
target triple = "kgpu"

%stack = type { i32, [16 x i32] }
%flat = type { [4 x i32], [4 x i32] }
%odd = type { i8, [7 x i8], i32, i32 }

; CHECK-LABEL: @member(
; CHECK: alloca [16 x i32]
; CHECK-NOT: alloca
; CHECK: ret i32
define i32 @member(%stack* %from, i32 %i) {
  %s = alloca %stack, align 4
  %bytes = bitcast %stack* %s to i8*
  %source = bitcast %stack* %from to i8*
  call void @llvm.memcpy.p0i8.p0i8.i32(i8* align 4 %bytes, i8* align 4 %source, i32 68, i1 false)
  %p = getelementptr %stack, %stack* %s, i32 0, i32 0
  %n = load i32, i32* %p
  %q = getelementptr %stack, %stack* %s, i32 0, i32 1, i32 %i
  store i32 %n, i32* %q
  %next = getelementptr %stack, %stack* %s, i32 0, i32 1, i32 %n
  %x = load i32, i32* %next
  ret i32 %x
}

; The program also accesses the second array through the address of the first one.
; CHECK-LABEL: @flat(
; CHECK: alloca %flat
; CHECK-NOT: alloca
; CHECK: ret i32
define i32 @flat(i32 %i, i32 %j) {
  %s = alloca %flat, align 4
  %p = getelementptr %flat, %flat* %s, i32 0, i32 0, i32 %i
  %q = getelementptr %flat, %flat* %s, i32 0, i32 1, i32 %j
  store i32 1, i32* %q
  %x = load i32, i32* %p
  ret i32 %x
}

; Of an array, the elements in the range of the index remain.
; CHECK-LABEL: @range(
; CHECK: alloca [16 x i32]
; CHECK-NOT: alloca
; CHECK: ret i32
define i32 @range(i32 %i, i32 %j) {
  %a = alloca [64 x i32], align 4
  %first = getelementptr [64 x i32], [64 x i32]* %a, i32 0, i32 9
  store i32 %i, i32* %first
  %low = and i32 %i, 15
  %p = getelementptr [64 x i32], [64 x i32]* %a, i32 0, i32 %low
  store i32 5, i32* %p
  %m = and i32 %j, 15
  %q = getelementptr [64 x i32], [64 x i32]* %a, i32 0, i32 %m
  %x = load i32, i32* %q
  ret i32 %x
}

; A pointer that walks through a member remains in it.
; CHECK-LABEL: @walk(
; CHECK: alloca [16 x i32]
; CHECK-NOT: alloca
; CHECK: ret i32
define i32 @walk(i32 %n) {
entry:
  %s = alloca %stack, align 4
  %p = getelementptr %stack, %stack* %s, i32 0, i32 0
  store i32 %n, i32* %p
  %first = getelementptr %stack, %stack* %s, i32 0, i32 1, i32 0
  %end = getelementptr %stack, %stack* %s, i32 0, i32 1, i32 16
  br label %loop
loop:
  %at = phi i32* [ %first, %entry ], [ %next, %loop ]
  %length = load i32, i32* %p
  store i32 %length, i32* %at
  %next = getelementptr i32, i32* %at, i32 1
  %done = icmp eq i32* %next, %end
  br i1 %done, label %exit, label %loop
exit:
  %last = getelementptr %stack, %stack* %s, i32 0, i32 1, i32 %n
  %x = load i32, i32* %last
  ret i32 %x
}

; Nothing is split if the program may access bytes after the variable.
; CHECK-LABEL: @outside(
; CHECK: alloca [32 x i8]
; CHECK: ret i8
define i8 @outside(i8* %from, i32 %i, i1 %is) {
  %a = alloca [32 x i8], align 4
  %first = getelementptr [32 x i8], [32 x i8]* %a, i32 0, i32 0
  call void @llvm.memcpy.p0i8.p0i8.i32(i8* align 4 %first, i8* align 4 %from, i32 32, i1 false)
  %low = and i32 %i, 15
  %p = getelementptr [32 x i8], [32 x i8]* %a, i32 0, i32 %low
  %x = load i8, i8* %p
  br i1 %is, label %never, label %end
never:
  %q = getelementptr [32 x i8], [32 x i8]* %a, i32 0, i32 3584
  %y = load i8, i8* %q
  ret i8 %y
end:
  ret i8 %x
}

declare void @llvm.memcpy.p0i8.p0i8.i32(i8*, i8*, i32, i1)

; The variable of the bytes from an odd offset on has padding, so that the word after them remains aligned.
; CHECK-LABEL: @odd(
; CHECK: alloca [3 x i32], align 4
; CHECK-NOT: alloca
; CHECK: ret i32
define i32 @odd(i32 %i) {
  %s = alloca %odd, align 4
  %first = getelementptr %odd, %odd* %s, i32 0, i32 0
  store i8 1, i8* %first
  %bytes = getelementptr %odd, %odd* %s, i32 0, i32 1, i32 0
  %low = and i32 %i, 7
  %p = getelementptr i8, i8* %bytes, i32 %low
  store i8 5, i8* %p
  %q = getelementptr %odd, %odd* %s, i32 0, i32 2
  %x = load i32, i32* %q, align 4
  ret i32 %x
}

!kgpu.flat.structures = !{!0, !1}
!0 = !{%flat undef}
!1 = !{%odd undef}
