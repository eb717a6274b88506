; RUN: kclc-opt -run=kgpu-loop-alias-checks %s | FileCheck %s

; Sums in memory are promoted if no other access of the loop can overlap with them.
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
declare i32 @llvm.opencl.get.global.id(i32)

; CHECK-LABEL: @sum(
; CHECK:       %[[OVERLAP:.*]] = icmp ult i32
; CHECK:       br i1 %[[OVERLAP]], label %[[SHARED:.*]], label %[[ALONE:.*]]
; CHECK:       [[SHARED]]:
; CHECK:       store float
; CHECK:       [[ALONE]]:
; CHECK-NEXT:  %sum = load float, float addrspace(1)* %p
; CHECK-NOT:   store
; CHECK:       icmp eq i32 %next, %n
; CHECK-NEXT:  br i1
; CHECK:       store float %{{.*}}, float addrspace(1)* %p
define void @sum(float addrspace(1)* %c, float addrspace(1)* %a, i32 %n) {
entry:
  %id = call i32 @llvm.opencl.get.global.id(i32 0)
  %p = getelementptr float, float addrspace(1)* %c, i32 %id
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %q = getelementptr float, float addrspace(1)* %a, i32 %i
  %x = load float, float addrspace(1)* %q
  %y = load float, float addrspace(1)* %p
  %z = fadd float %x, %y
  store float %z, float addrspace(1)* %p
  %next = add nuw i32 %i, 1
  %last = icmp eq i32 %next, %n
  br i1 %last, label %end, label %loop
end:
  ret void
}

; Other work-items may read volatile memory.
; CHECK-LABEL: @volatile(
; CHECK-NOT:   icmp ult
; CHECK:       store volatile
define void @volatile(float addrspace(1)* %c, float addrspace(1)* %a, i32 %n) {
entry:
  %id = call i32 @llvm.opencl.get.global.id(i32 0)
  %p = getelementptr float, float addrspace(1)* %c, i32 %id
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %q = getelementptr float, float addrspace(1)* %a, i32 %i
  %x = load float, float addrspace(1)* %q
  %y = load volatile float, float addrspace(1)* %p
  %z = fadd float %x, %y
  store volatile float %z, float addrspace(1)* %p
  %next = add nuw i32 %i, 1
  %last = icmp eq i32 %next, %n
  br i1 %last, label %end, label %loop
end:
  ret void
}

; The checks would take longer than four iterations.
; CHECK-LABEL: @short(
; CHECK-NOT:   icmp ult
; CHECK:       ret void
define void @short(float addrspace(1)* %c, float addrspace(1)* %a) {
entry:
  %id = call i32 @llvm.opencl.get.global.id(i32 0)
  %p = getelementptr float, float addrspace(1)* %c, i32 %id
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %q = getelementptr float, float addrspace(1)* %a, i32 %i
  %x = load float, float addrspace(1)* %q
  %y = load float, float addrspace(1)* %p
  %z = fadd float %x, %y
  store float %z, float addrspace(1)* %p
  %next = add nuw i32 %i, 1
  %last = icmp eq i32 %next, 4
  br i1 %last, label %end, label %loop
end:
  ret void
}

; Adjacent elements of several iterations can be loaded at once.
; CHECK-LABEL: @row(
; CHECK:       br i1 %{{.*}}, label %{{.*}}, label %{{.*}}
; CHECK:       load float, float addrspace(1)* %{{.*}}, !alias.scope ![[SCOPE:[0-9]+]]
; CHECK:       store float %{{.*}}, float addrspace(1)* %{{.*}}, !noalias ![[SCOPE]]
define void @row(float addrspace(1)* %c, float addrspace(1)* %a, i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %q = getelementptr float, float addrspace(1)* %a, i32 %i
  %x = load float, float addrspace(1)* %q
  %z = fadd float %x, %x
  %p = getelementptr float, float addrspace(1)* %c, i32 %i
  store float %z, float addrspace(1)* %p
  %next = add nuw i32 %i, 1
  %last = icmp eq i32 %next, %n
  br i1 %last, label %end, label %loop
end:
  ret void
}
