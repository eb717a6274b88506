; If each global ID accesses a separate element, the range
; of IDs is limited by the maximum size of an object.
; RUN: kclc-opt -run=kgpu-work-item-ranges %s | FileCheck %s

; Both sides of the second branch store. The first
; branch only skips work-items outside of the range.
; CHECK-LABEL: @limited(
; CHECK: get.global.id(i32 0), !range ![[COUNT:[0-9]+]]
; CHECK: get.global.id(i32 1), !range ![[COUNT]]
; CHECK: get.global.id(i32 2){{$}}
define spir_kernel void @limited(i32 addrspace(1)* %out, i32 %w, i32 %h) {
entry:
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %y = call i32 @llvm.opencl.get.global.id(i32 1)
  %z = call i32 @llvm.opencl.get.global.id(i32 2)
  %in.row = icmp slt i32 %x, %w
  %in.column = icmp slt i32 %y, %h
  %in = select i1 %in.row, i1 %in.column, i1 false
  br i1 %in, label %inside, label %end
inside:
  %i = add nsw i32 %x, 7
  %p = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i
  %last = mul nsw i32 %y, 5
  %q = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %last
  store i32 0, i32 addrspace(1)* %q
  %odd = icmp eq i32 %z, 1
  br i1 %odd, label %one, label %other
one:
  store i32 1, i32 addrspace(1)* %p
  br label %end
other:
  store i32 2, i32 addrspace(1)* %p
  br label %end
end:
  ret void
}

; The first iteration accesses element %x. Element %y is only accessed in the second iteration,
; which may not be executed.
; CHECK-LABEL: @rounds(
; CHECK: get.global.id(i32 0), !range ![[COUNT]]
; CHECK: get.global.id(i32 1){{$}}
define spir_kernel void @rounds(i32 addrspace(1)* %out, i32 %w) {
entry:
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %y = call i32 @llvm.opencl.get.global.id(i32 1)
  br label %header
header:
  %k = phi i32 [ 0, %entry ], [ %next, %latch ]
  %more = icmp slt i32 %k, 2
  br i1 %more, label %body, label %end
body:
  %row = mul nsw i32 %k, %w
  %i = add nsw i32 %row, %x
  %p = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i
  store i32 0, i32 addrspace(1)* %p
  %first = icmp eq i32 %k, 0
  br i1 %first, label %latch, label %later
later:
  %j = add nsw i32 %row, %y
  %q = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %j
  store i32 1, i32 addrspace(1)* %q
  br label %latch
latch:
  %next = add nsw i32 %k, 1
  br label %header
end:
  ret void
}

; Each index steps over several bytes, even if only one is accessed.
; CHECK-LABEL: @fields(
; CHECK: get.global.id(i32 0), !range ![[COUNT]]
; CHECK: ![[COUNT]] = !{i32 0, i32 -2147483648}
define spir_kernel void @fields({i8, i8} addrspace(1)* %out) {
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %p = getelementptr inbounds {i8, i8}, {i8, i8} addrspace(1)* %out, i32 %x, i32 1
  store i8 1, i8 addrspace(1)* %p
  ret void
}

declare i32 @llvm.opencl.get.global.id(i32)

!opencl.kernels = !{!0, !1, !2}
!1 = !{void (i32 addrspace(1)*, i32)* @rounds}
!2 = !{void ({i8, i8} addrspace(1)*)* @fields}
!0 = !{void (i32 addrspace(1)*, i32, i32)* @limited}
