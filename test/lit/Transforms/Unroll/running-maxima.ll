; RUN: kclc-opt -run=kgpu-running-maxima %s | FileCheck %s
; Recognises maxima whose first value may be a NaN, which the program would keep.

; CHECK-LABEL: @maximum(
; CHECK: [[M:%.*]] = call float @llvm.kgpu.max.f32(float %m, float %x)
; CHECK: after:
; CHECK: [[NAN:%.*]] = fcmp uno float %first, %first
; CHECK-NEXT: [[R:%.*]] = select i1 [[NAN]], float %first, float [[M]]
; CHECK-NEXT: ret float [[R]]
define float @maximum(float* %from, float %first, i32 %n) {
start:
  br label %loop
loop:
  %i = phi i32 [ 0, %start ], [ %next, %loop ]
  %m = phi float [ %first, %start ], [ %new, %loop ]
  %p = getelementptr float, float* %from, i32 %i
  %x = load float, float* %p
  %larger = fcmp ogt float %x, %m
  %new = select i1 %larger, float %x, float %m
  %next = add i32 %i, 1
  %more = icmp slt i32 %next, %n
  br i1 %more, label %loop, label %after
after:
  ret float %new
}

; This replaces a NaN in %m with the next number, and then keeps the last NaN of the data.
; CHECK-LABEL: @replaced(
; CHECK-NOT: @llvm.kgpu
; CHECK: ret float
define float @replaced(float* %from, float %first, i32 %n) {
start:
  br label %loop
loop:
  %i = phi i32 [ 0, %start ], [ %next, %loop ]
  %m = phi float [ %first, %start ], [ %new, %loop ]
  %p = getelementptr float, float* %from, i32 %i
  %x = load float, float* %p
  %larger = fcmp ugt float %x, %m
  %new = select i1 %larger, float %x, float %m
  %next = add i32 %i, 1
  %more = icmp slt i32 %next, %n
  br i1 %more, label %loop, label %after
after:
  ret float %new
}
