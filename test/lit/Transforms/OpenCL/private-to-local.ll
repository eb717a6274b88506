; Moves private arrays to local memory.
; RUN: kclc-opt -run=kgpu-private-to-local %s | FileCheck %s

; CHECK: @k.a = internal addrspace(3) global [64 x [20 x i32]] undef, align 4
; The elements for each work-item are aligned to four bytes.
; CHECK: @aligned.a = internal addrspace(3) global [64 x <{ [5 x i8], [3 x i8] }>] undef, align 4
; CHECK-NOT: addrspace(3) global

; If 256 work-items share 32 KB, each of them has space for the larger array only.
; CHECK-LABEL: @k(
; CHECK:         %[[OWN:.*]] = getelementptr inbounds {{.*}} @k.a, i32 0, i32 %{{.*}}
; CHECK:         %b = alloca [15 x i32]
; CHECK:       loop:
; CHECK-NEXT:    %p = phi i32 addrspace(3)*
; CHECK-NEXT:    store i32 %i, i32 addrspace(3)* %p
define void @k(i32 %i) "kgpu.attr"="kernel" {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 4, i32 2)
  %b = alloca [15 x i32]
  %a = alloca [20 x i32]
  %first = getelementptr [20 x i32], [20 x i32]* %a, i32 0, i32 %i
  %q = getelementptr [15 x i32], [15 x i32]* %b, i32 0, i32 %i
  store i32 1, i32* %q
  br label %loop
loop:
  %p = phi i32* [ %first, %entry ], [ %next, %loop ]
  store i32 %i, i32* %p
  %next = getelementptr i32, i32* %p, i32 1
  %c = icmp eq i32 %i, 0
  br i1 %c, label %loop, label %end
end:
  ret void
}

; CHECK-LABEL: @aligned(
; CHECK:         %[[OWN:.*]] = getelementptr inbounds {{.*}} @aligned.a, i32 0, i32 %{{.*}}
; CHECK:         store i32 1, i32 addrspace(3)* %{{.*}}, align 4
define void @aligned() "kgpu.attr"="kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %a = alloca [5 x i8], align 4
  %word = bitcast [5 x i8]* %a to i32*
  store i32 1, i32* %word, align 4
  ret void
}

; Not moved: the address escapes, a PHI merges it with
; another pointer, or the kernel uses local memory.
; CHECK-LABEL: @escapes(
; CHECK:         alloca i32
define void @escapes() "kgpu.attr"="kernel" {
  %a = alloca i32
  call void @f(i32* %a)
  ret void
}
; CHECK-LABEL: @meets(
; CHECK:         alloca i32
define void @meets(i1 %c, i32* %other) "kgpu.attr"="kernel" {
entry:
  %a = alloca i32
  br i1 %c, label %then, label %end
then:
  br label %end
end:
  %p = phi i32* [ %a, %entry ], [ %other, %then ]
  store i32 1, i32* %p
  ret void
}
; CHECK-LABEL: @local(
; CHECK:         alloca i32
define void @local(i32 addrspace(3)* %l) "kgpu.attr"="kernel" {
  %a = alloca i32
  store i32 1, i32* %a
  ret void
}
; CHECK-LABEL: @asks(
; CHECK:         alloca i32
define void @asks() "kgpu.attr"="kernel" {
  %a = alloca i32
  store i32 1, i32* %a
  call void asm sideeffect "", "lm_size"(i32 2048)
  ret void
}
; Not moved: shuffles go through local memory.
; CHECK-LABEL: @shuffles(
; CHECK:         alloca i32
define void @shuffles(i32 %v, i32 %from) "kgpu.attr"="kernel" {
  %a = alloca i32
  %w = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %v, i32 %from, i32 0, i32 %v, i32 5, i32 -1)
  store i32 %w, i32* %a
  ret void
}
declare i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32, i32, i32, i32, i32, i32)
declare void @f(i32*)
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
