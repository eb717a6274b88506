; Replaces undefined operands with zero.
; RUN: kclc-opt -run=KGPUUndefInitialization %s | FileCheck %s

; CHECK-LABEL: @f(
; CHECK: phi i32* [ null, %entry ], [ %p, %loop ]
; CHECK: insertelement <4 x i32> zeroinitializer, i32 %n, i32 1
; CHECK: add <4 x i32> %v, <i32 1, i32 0, i32 3, i32 0>
define <4 x i32> @f(i32* %p, i32 %n, i1 %c) {
entry:
  br label %loop
loop:
  %q = phi i32* [ undef, %entry ], [ %p, %loop ]
  br i1 %c, label %loop, label %end
end:
  %v = insertelement <4 x i32> undef, i32 %n, i32 1
  %w = add <4 x i32> %v, <i32 1, i32 undef, i32 3, i32 undef>
  ret <4 x i32> %w
}
