; Unswitches loops if a condition in them is the same in all work-items.
; RUN: kclc-opt -run=kgpu-uniform-unswitching %s | FileCheck %s
target triple = "kgpu"

declare i32 @llvm.opencl.get.local.id(i32)

; CHECK-LABEL: @argument(
; CHECK:         br i1 %uniform, label %{{.*}}, label %
; CHECK-COUNT-2: phi i32
; CHECK-NOT:     phi i32
define spir_kernel void @argument(float* %out, i32 %mode, i32 %n) {
start:
  %uniform = icmp eq i32 %mode, 2
  br label %loop
loop:
  %k = phi i32 [ 0, %start ], [ %next, %loop ]
  %sum = phi float [ 1.0, %start ], [ %chosen, %loop ]
  %double = fadd float %sum, %sum
  %square = fmul float %sum, %sum
  %chosen = select i1 %uniform, float %double, float %square
  %next = add i32 %k, 1
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %end
end:
  store float %sum, float* %out
  ret void
}

; Not unswitched: a wave would execute both loops.
; CHECK-LABEL: @lane(
; CHECK-COUNT-1: phi i32
; CHECK-NOT:     phi i32
define spir_kernel void @lane(float* %out, i32 %n) {
start:
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  %divergent = icmp eq i32 %id, 2
  br label %loop
loop:
  %k = phi i32 [ 0, %start ], [ %next, %loop ]
  %sum = phi float [ 1.0, %start ], [ %chosen, %loop ]
  %double = fadd float %sum, %sum
  %square = fmul float %sum, %sum
  %chosen = select i1 %divergent, float %double, float %square
  %next = add i32 %k, 1
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %end
end:
  store float %sum, float* %out
  ret void
}

; Both switches share their conditions: there are three loops, and none for pairs
; of results that exclude each other.
; CHECK-LABEL: @switches(
; CHECK:         [[ZERO:%.*]] = icmp eq i32 %mode, 0
; CHECK:         [[TWO:%.*]] = icmp eq i32 %mode, 2
; CHECK:         [[EVEN:%.*]] = or i1 [[ZERO]], [[TWO]]
; CHECK:         br i1 [[EVEN]]
; CHECK:         [[ONE:%.*]] = icmp eq i32 %mode, 1
; CHECK:         br i1 [[ONE]]
; CHECK-NOT:     icmp eq i32 %mode
define spir_kernel void @switches(i32* %out, i32 %mode, i32 %n) {
start:
  br label %loop
loop:
  %k = phi i32 [ 0, %start ], [ %next, %latch ]
  %sum = phi i32 [ 1, %start ], [ %second, %latch ]
  switch i32 %mode, label %middle [
    i32 0, label %even
    i32 2, label %even
    i32 1, label %odd
  ]
even:
  %double = add i32 %sum, %sum
  br label %middle
odd:
  %square = mul i32 %sum, %sum
  br label %middle
middle:
  %first = phi i32 [ %sum, %loop ], [ %double, %even ], [ %square, %odd ]
  switch i32 %mode, label %latch [
    i32 0, label %also_even
    i32 1, label %also_odd
    i32 2, label %also_even
  ]
also_even:
  %more_even = xor i32 %first, %k
  br label %latch
also_odd:
  %more_odd = sub i32 %first, %k
  br label %latch
latch:
  %second = phi i32 [ %first, %middle ], [ %more_even, %also_even ], [ %more_odd, %also_odd ]
  %next = add i32 %k, 1
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %end
end:
  store i32 %second, i32* %out
  ret void
}

!opencl.kernels = !{!0, !1, !2}
!0 = !{void (float*, i32, i32)* @argument}
!1 = !{void (float*, i32)* @lane}
!2 = !{void (i32*, i32, i32)* @switches}
