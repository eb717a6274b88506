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
