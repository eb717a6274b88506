; RUN: kclc-opt -run=kgpu-early-loads %s | FileCheck %s

; Loads to which all ways lead start in front of the first branch.
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; The way in between finds its element there, and is short enough for all then.
; CHECK-LABEL: @search(
; CHECK: load i8
; CHECK: load i8
; CHECK-NOT: load
; CHECK-NOT: br i1
; CHECK: ret i1
define i1 @search(i8 addrspace(1)* %p, i32 %i) {
  %at = getelementptr i8, i8 addrspace(1)* %p, i32 %i
  %x = load i8, i8 addrspace(1)* %at
  %is.x = icmp eq i8 %x, 97
  br i1 %is.x, label %more, label %on
more:
  %j = add i32 %i, 1
  %k = add i32 %j, 1
  %at.k = getelementptr i8, i8 addrspace(1)* %p, i32 %k
  %y = load i8, i8 addrspace(1)* %at.k
  %is.y = icmp eq i8 %y, 98
  br label %on
on:
  %found = phi i1 [ false, %0 ], [ %is.y, %more ]
  %n = add i32 %i, 2
  %at.n = getelementptr i8, i8 addrspace(1)* %p, i32 %n
  %z = load i8, i8 addrspace(1)* %at.n
  %is.z = icmp eq i8 %z, 99
  %r = or i1 %found, %is.z
  ret i1 %r
}

; None that something is written in front of, nor one that a way leaves out.
; CHECK-LABEL: @written(
; CHECK: br i1 %c
; CHECK: load i32
define i32 @written(i32 addrspace(1)* %p, i32 addrspace(1)* %q, i1 %c) {
  br i1 %c, label %write, label %on
write:
  store i32 1, i32 addrspace(1)* %q
  br label %on
on:
  %x = load i32, i32 addrspace(1)* %p
  ret i32 %x
}

; CHECK-LABEL: @left(
; CHECK: br i1 %c
; CHECK: load i32
define i32 @left(i32 addrspace(1)* %p, i1 %c, i1 %d) {
  br i1 %c, label %more, label %on
more:
  br i1 %d, label %end, label %on
end:
  ret i32 0
on:
  %x = load i32, i32 addrspace(1)* %p
  ret i32 %x
}
