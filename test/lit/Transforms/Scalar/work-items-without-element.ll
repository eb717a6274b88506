; Global IDs that may be 2^31 or larger.
; RUN: kclc-opt -run=kgpu-work-item-ranges %s | FileCheck %s
; CHECK-NOT: !range

; Large buffers have more elements.
; RUN: sed '$a !llvm.large_buffer.enable = !{}' %S/indexed-work-items.ll \
; RUN:   | kclc-opt -run=kgpu-work-item-ranges | FileCheck %s

; Most work-items access no memory.
define spir_kernel void @few(i32 addrspace(1)* %out, i32 %n) {
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %few = icmp ult i32 %x, %n
  br i1 %few, label %store, label %end
store:
  %p = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %x
  store i32 1, i32 addrspace(1)* %p
  br label %end
end:
  ret void
}

; Many work-items share an element: the index depends on the work-group, overflows, or depends on
; the argument of a function.
define spir_kernel void @shared(i32 addrspace(1)* %out) {
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %l = call i32 @llvm.opencl.get.group.id(i32 0)
  %d = sub i32 %x, %l
  %p = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %d
  store i32 1, i32 addrspace(1)* %p
  %m = shl i32 %x, 16
  %q = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %m
  store i32 1, i32 addrspace(1)* %q
  ret void
}

; The range may have a large offset.
define spir_kernel void @offset(i32 addrspace(1)* %out, i32 %base) {
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %i = sub i32 %x, %base
  %p = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i
  store i32 1, i32 addrspace(1)* %p
  ret void
}

; With a width of 0, all rows are the same, and the sum of two large values may be small.
define spir_kernel void @rows(i32 addrspace(1)* %out, i32 %w) {
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %y = call i32 @llvm.opencl.get.global.id(i32 1)
  %row = mul nsw i32 %y, %w
  %i = add nsw i32 %row, %x
  %p = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i
  store i32 1, i32 addrspace(1)* %p
  ret void
}

; The work-items beyond the limit access another element.
define spir_kernel void @other(i32 addrspace(1)* %out, i32 %n) {
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %y = call i32 @llvm.opencl.get.global.id(i32 1)
  %in = icmp slt i32 %x, %n
  br i1 %in, label %one, label %two
one:
  %p = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %y
  store i32 1, i32 addrspace(1)* %p
  br label %end
two:
  %q = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %x
  store i32 1, i32 addrspace(1)* %q
  br label %end
end:
  ret void
}

; With 64-bit pointers, a buffer can have 2^31 bytes. This one is written in pairs of them.
define spir_kernel void @bytes(i8 addrspace(1)* %out) {
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %i = zext i32 %x to i64
  %p = getelementptr inbounds i8, i8 addrspace(1)* %out, i64 %i
  %q = bitcast i8 addrspace(1)* %p to i16 addrspace(1)*
  store i16 1, i16 addrspace(1)* %q, align 1
  ret void
}

define void @function(i32 addrspace(1)* %out, i32 %minus.x) {
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %i = add i32 %x, %minus.x
  %p = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i
  store i32 1, i32 addrspace(1)* %p
  ret void
}

declare i32 @llvm.opencl.get.global.id(i32)
declare i32 @llvm.opencl.get.group.id(i32)

!opencl.kernels = !{!0, !1, !2, !3, !4, !5}
!0 = !{void (i32 addrspace(1)*, i32)* @few}
!1 = !{void (i32 addrspace(1)*)* @shared}
!2 = !{void (i32 addrspace(1)*, i32)* @offset}
!3 = !{void (i32 addrspace(1)*, i32)* @rows}
!4 = !{void (i32 addrspace(1)*, i32)* @other}
!5 = !{void (i8 addrspace(1)*)* @bytes}
