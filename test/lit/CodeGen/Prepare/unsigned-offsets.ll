; RUN: kclc-opt -run=kgpu-unsigned-offsets %s | FileCheck %s
; RUN: sed 's/^; PROMISE: //' %s | kclc-opt -run=kgpu-unsigned-offsets - | FileCheck %s --check-prefix=ALL

; Marks accesses that are never below the address that
; an argument contains. Each function has one load.
target datalayout = "e-p:64:64-p1:64:64-p2:64:64-p3:32:32"

; A program may guarantee that for all of its accesses.
; PROMISE: !llvm.nonnegative_offset.enable = !{}
; ALL: @hash(
; ALL: load i32, {{.*}}!kgpu.leads.forward

; CHECK-LABEL: @remainder(
; CHECK:         load i32, {{.*}}!kgpu.leads.forward
define void @remainder(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  %id = call i32 @llvm.opencl.get.global.id(i32 0), !range !0
  %r = srem i32 %id, 32
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 %r
  %v = load i32, i32 addrspace(1)* %q
  ret void
}

; The first work-item of a group.
; CHECK-LABEL: @group(
; CHECK:         load i32, {{.*}}!kgpu.leads.forward
define void @group(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  %size = call i32 @llvm.opencl.get.local.size(i32 0)
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %first = mul i32 %size, %group
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 %first
  %v = load i32, i32 addrspace(1)* %q
  ret void
}

; A product that wraps may have any sign.
; CHECK-LABEL: @hash(
; CHECK-NOT:     kgpu.leads.forward
define void @hash(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  %id = call i32 @llvm.opencl.get.global.id(i32 0)
  %h = mul i32 %id, 100000007
  %r = srem i32 %h, 32
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 %r
  %v = load i32, i32 addrspace(1)* %q
  ret void
}

; if (x > 0 && y > 0 && x < width - 1) p[(y * width + x) - width - 1]
; CHECK-LABEL: @neighbours(
; CHECK:         load i32, {{.*}}!kgpu.leads.forward
define void @neighbours(i32 addrspace(1)* %p, i32 %width) "kgpu.attr"="kernel" {
  %x = call i32 @llvm.opencl.get.global.id(i32 0), !range !0
  %y = call i32 @llvm.opencl.get.global.id(i32 1), !range !0
  %left = icmp sgt i32 %x, 0
  %top = icmp sgt i32 %y, 0
  %last = add nsw i32 %width, -1
  %right = icmp slt i32 %x, %last
  %corner = and i1 %left, %top
  %inside = and i1 %corner, %right
  br i1 %inside, label %then, label %end
then:
  %row = mul nsw i32 %y, %width
  %i = add nsw i32 %row, %x
  %above = sub nsw i32 %i, %width
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 %above
  %r = getelementptr i32, i32 addrspace(1)* %q, i32 -1
  %v = load i32, i32 addrspace(1)* %r
  br label %end
end:
  ret void
}

; if (at >= first) p[at - 1]: both may be 0.
; CHECK-LABEL: @before_first(
; CHECK-NOT:     kgpu.leads.forward
define void @before_first(i32 addrspace(1)* %p, i32 %at, i16 %x) "kgpu.attr"="kernel" {
  %first = zext i16 %x to i32
  %c = icmp sge i32 %at, %first
  br i1 %c, label %then, label %end
then:
  %i = add nsw i32 %at, -1
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 %i
  %v = load i32, i32 addrspace(1)* %q
  br label %end
end:
  ret void
}

; The comparisons only relate %a to %b, and imply no lower bound for either.
; CHECK-LABEL: @equal(
; CHECK-NOT:     kgpu.leads.forward
define void @equal(i32 addrspace(1)* %p, i32 %a, i32 %b) "kgpu.attr"="kernel" {
  %more = icmp sge i32 %a, %b
  %less = icmp sle i32 %a, %b
  %both = and i1 %more, %less
  br i1 %both, label %then, label %end
then:
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 %a
  %v = load i32, i32 addrspace(1)* %q
  br label %end
end:
  ret void
}

; A comparison in the previous iteration implies nothing for the current one.
; CHECK-LABEL: @last_round(
; CHECK-NOT:     kgpu.leads.forward
define void @last_round(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
entry:
  br label %loop
loop:
  %last = phi i32 [ 0, %entry ], [ %i, %next ]
  %i = call i32 @next()
  %c = icmp sgt i32 %i, 0
  br i1 %c, label %then, label %next
then:
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 %last
  %v = load volatile i32, i32 addrspace(1)* %q
  br label %next
next:
  br label %loop
}

; CHECK-LABEL: @counts_down(
; CHECK-NOT:     kgpu.leads.forward
define void @counts_down(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
entry:
  br label %loop
loop:
  %i = phi i32 [ 9, %entry ], [ %next, %loop ]
  %next = add nsw i32 %i, -1
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 %i
  %v = load volatile i32, i32 addrspace(1)* %q
  br label %loop
}
declare i32 @next()
declare i32 @llvm.opencl.get.global.id(i32)
declare i32 @llvm.opencl.get.local.size(i32)
declare i32 @llvm.opencl.get.group.id(i32)

; Global IDs are always below 2^31.
!0 = !{i32 0, i32 -2147483648}
