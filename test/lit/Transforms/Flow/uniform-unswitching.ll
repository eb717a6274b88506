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

!opencl.kernels = !{!0, !1}
!0 = !{void (float*, i32, i32)* @argument}
!1 = !{void (float*, i32)* @lane}
