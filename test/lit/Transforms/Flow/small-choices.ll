; RUN: kclc-opt -run=speculate-arms %s | FileCheck %s

; In kernels, a single select of cheap values costs less than a branch.
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK-LABEL: @one(
; CHECK: select i1 %c, i32 %b, i32 0
define i32 @one(i1 %c, i32 %x) {
  br i1 %c, label %arm, label %end
arm:
  %a = add i32 %x, 3
  %b = xor i32 %a, %x
  br label %end
end:
  %r = phi i32 [ 0, %0 ], [ %b, %arm ]
  ret i32 %r
}

; Two selects, as in the swap of a sort, cost more.
; CHECK-LABEL: @two(
; CHECK-NOT: select
define i32 @two(i1 %c, i32 %x, i32 %y) {
  br i1 %c, label %arm, label %end
arm:
  br label %end
end:
  %r = phi i32 [ %x, %0 ], [ %y, %arm ]
  %s = phi i32 [ %y, %0 ], [ %x, %arm ]
  %t = shl i32 %r, %s
  ret i32 %t
}

; Both paths branch to the same blocks, in different order.
; CHECK-LABEL: @paths(
; CHECK:       %[[NO:.*]] = xor i1 %n, true
; CHECK:       %[[BOTH:.*]] = select i1 %c, i1 %m, i1 %[[NO]]
; CHECK-NEXT:  br i1 %[[BOTH]], label %in, label %out
define void @paths(i1 %c, i32 %x, i32 %y, i32 addrspace(1)* %p) {
  br i1 %c, label %first, label %second
first:
  %m = icmp slt i32 %x, %y
  br i1 %m, label %in, label %out
second:
  %n = icmp eq i32 %x, 7
  br i1 %n, label %out, label %in
in:
  store i32 %x, i32 addrspace(1)* %p
  br label %out
out:
  ret void
}

; The address is only valid on one path.
; CHECK-LABEL: @loads(
; CHECK: br i1 %c, label %first, label %second
define void @loads(i1 %c, i32 %x, i32 addrspace(1)* %p) {
  br i1 %c, label %first, label %second
first:
  %y = load i32, i32 addrspace(1)* %p
  %m = icmp slt i32 %x, %y
  br i1 %m, label %in, label %out
second:
  %n = icmp eq i32 %x, 7
  br i1 %n, label %in, label %out
in:
  store i32 %x, i32 addrspace(1)* %p
  br label %out
out:
  ret void
}
