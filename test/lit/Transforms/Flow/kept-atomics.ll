; Jump threading doesn't duplicate an atomic operation.
; RUN: kclc-opt -run=kgpu-jump-threading %s | FileCheck %s
target triple = "kgpu"

; CHECK-COUNT-1: call i32 @llvm.kgpu.atomic.op.uav
; CHECK-NOT: call i32 @llvm.kgpu.atomic.op.uav
define i32 @f(i1 %c) {
  br i1 %c, label %one, label %two
one:
  br label %both
two:
  br label %both
both:
  %which = phi i1 [ true, %one ], [ false, %two ]
  %old = call i32 @llvm.kgpu.atomic.op.uav.v2i32(i32 0, i32 0, i32 0, i32 0, <2 x i32> zeroinitializer, i32 1, i32 0, i32 0)
  br i1 %which, label %left, label %right
left:
  ret i32 %old
right:
  ret i32 0
}
declare i32 @llvm.kgpu.atomic.op.uav.v2i32(i32, i32, i32, i32, <2 x i32>, i32, i32, i32)
