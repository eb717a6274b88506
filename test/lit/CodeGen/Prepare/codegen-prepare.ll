; RUN: kclc-opt -run=kgpu-codegen-prepare %s | FileCheck %s

; Sinks instructions to blocks in which they cost nothing. A memory instruction adds the constant
; offset to the address itself.
; CHECK-LABEL: define void @f(
; CHECK-NEXT: entry:
; CHECK-NEXT: %p = getelementptr i32, i32 addrspace(1)* %a, i32 %i
; CHECK-NEXT: br label %loop
; CHECK: loop:
; CHECK-NEXT: %n = phi
; CHECK-NEXT: [[Q:%.*]] = getelementptr i32, i32 addrspace(1)* %p, i32 3
; CHECK-NEXT: [[C:%.*]] = icmp eq i32 %i, 0
; CHECK-NEXT: store i32 %n, i32 addrspace(1)* [[Q]]
; CHECK: br i1 [[C]], label %loop, label %end
; CHECK: end:
; CHECK-NEXT: ptrtoint i32 addrspace(1)* %far
define void @f(i32 addrspace(1)* %a, i32 %i, i32 addrspace(1)* %b) {
entry:
  %p = getelementptr i32, i32 addrspace(1)* %a, i32 %i
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 3
  %c = icmp eq i32 %i, 0
  br label %loop
loop:
  %n = phi i32 [ 0, %entry ], [ %m, %loop ]
  store i32 %n, i32 addrspace(1)* %q
  %far = getelementptr i32, i32 addrspace(1)* %p, i32 3
  %m = add i32 %n, 1
  br i1 %c, label %loop, label %end
end:
  %x = ptrtoint i32 addrspace(1)* %far to i32
  store i32 %x, i32 addrspace(1)* %b
  ret void
}
