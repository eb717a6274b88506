; RUN: kclc-opt -run=kgpu-carried-loads %s | FileCheck %s

; The number at the best place comes from the iteration that chose it.
target triple = "kgpu"

; CHECK-LABEL: @best(
; CHECK: %[[FIRST:.*]] = load float, {{.*}} %[[#]]
; CHECK: %[[BEST:.*]] = phi float [ %[[FIRST]], %entry ], [ %[[NEXT:.*]], %loop ]
; CHECK-COUNT-1: load
; CHECK-NOT: load
; CHECK: fcmp ogt float %x, %[[BEST]]
; CHECK: %[[NEXT]] = select i1 %better, float %x, float %[[BEST]]
define i32 @best(float addrspace(1)* %a, i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 1, %entry ], [ %j, %loop ]
  %m = phi i32 [ 0, %entry ], [ %k, %loop ]
  %p = getelementptr inbounds float, float addrspace(1)* %a, i32 %i
  %x = load float, float addrspace(1)* %p
  %q = getelementptr inbounds float, float addrspace(1)* %a, i32 %m
  %y = load float, float addrspace(1)* %q
  %better = fcmp ogt float %x, %y
  %k = select i1 %better, i32 %i, i32 %m
  %j = add nuw nsw i32 %i, 1
  %more = icmp slt i32 %j, %n
  br i1 %more, label %loop, label %end
end:
  ret i32 %k
}

; Others may write behind a barrier.
; CHECK-LABEL: @shared(
; CHECK-NOT: phi float
declare void @llvm.kstr.barrier(i32)
define i32 @shared(float addrspace(1)* %a, i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 1, %entry ], [ %j, %loop ]
  %m = phi i32 [ 0, %entry ], [ %k, %loop ]
  %p = getelementptr inbounds float, float addrspace(1)* %a, i32 %i
  %x = load float, float addrspace(1)* %p
  %q = getelementptr inbounds float, float addrspace(1)* %a, i32 %m
  %y = load float, float addrspace(1)* %q
  call void @llvm.kstr.barrier(i32 2)
  %better = fcmp ogt float %x, %y
  %k = select i1 %better, i32 %i, i32 %m
  %j = add nuw nsw i32 %i, 1
  %more = icmp slt i32 %j, %n
  br i1 %more, label %loop, label %end
end:
  ret i32 %k
}
