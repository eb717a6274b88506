; RUN: kclc-opt -run=kgpu-generic-memory %s | FileCheck %s

target datalayout = "e-p:32:32-p1:64:64-p2:64:64-p4:64:64"

; CHECK: @_CL_local_mem_base = external constant i64

; Loads and atomic operations on generic pointers test at run time which address space the address
; is in. The hardware does that for stores.
define i32 @accesses(i32 addrspace(4)* %p) {
; CHECK: define i32 @accesses
; CHECK: %[[A:.*]] = ptrtoint i32 addrspace(4)* %p to i64
; CHECK: br i1 %{{.*}}, label %l_block, label %not_l_block
; CHECK: l_block:
; CHECK-NEXT: %[[L:.*]] = sub i64 %[[A]],
; CHECK-NEXT: %[[LP:.*]] = inttoptr i64 %[[L]] to i32 addrspace(3)*
; CHECK-NEXT: %[[LV:.*]] = load i32, i32 addrspace(3)* %[[LP]], align 4
; CHECK: p_block:
; CHECK: %[[PV:.*]] = load i32, i32* %
; CHECK: g_block:
; CHECK-NEXT: %[[GP:.*]] = inttoptr i64 %[[A]] to i32 addrspace(1)*
; CHECK-NEXT: %[[GV:.*]] = load i32, i32 addrspace(1)* %[[GP]]
; CHECK: cont_block:
; CHECK-NEXT: phi i32 [ %[[LV]], %l_block ], [ %[[PV]], %p_block ], [ %[[GV]], %g_block ]
; CHECK: atomicrmw add i32 addrspace(3)*
; CHECK: p_block{{.*}}:
; CHECK: %[[OLD:.*]] = load i32, i32* %[[OWN:.*]], align 4
; CHECK: %[[NEW:.*]] = add i32 %[[OLD]],
; CHECK: store i32 %[[NEW]], i32* %[[OWN]], align 4
; CHECK: atomicrmw add i32 addrspace(1)*
; CHECK-NOT: atomicrmw
; CHECK: store i32 %{{.*}}, i32 addrspace(4)* %p
  %v = load i32, i32 addrspace(4)* %p, align 4
  %old = atomicrmw add i32 addrspace(4)* %p, i32 %v seq_cst
  store i32 %old, i32 addrspace(4)* %p
  ret i32 %old
}

; The components of a vector share their branches. Copies are loads, too.
define float @vectors(<4 x float> addrspace(4)* %p, i8 addrspace(1)* %to) {
; CHECK: define float @vectors
; CHECK: l_block:
; CHECK: call float @llvm.kgpu.fload.component.f32.p3v4f32(<4 x float> addrspace(3)* %{{.*}}, i32 0, i32 16, i32 0)
; CHECK: call float @llvm.kgpu.fload.component.f32.p3v4f32(<4 x float> addrspace(3)* %{{.*}}, i32 3, i32 4, i32 0)
; CHECK: cont_block:
; CHECK-NEXT: phi float
; CHECK-NEXT: phi float
; CHECK-NEXT: fadd float
; CHECK: call void @llvm.memcpy.p1i8.p3i8.i64(
; CHECK: call void @llvm.memcpy.p1i8.p0i8.i64(
; CHECK: call void @llvm.memcpy.p1i8.p1i8.i64(
; CHECK-NOT: call void @llvm.memcpy
; CHECK: ret
  %x = call float @llvm.kgpu.fload.component.f32.p4v4f32(<4 x float> addrspace(4)* %p, i32 0, i32 16, i32 0)
  %w = call float @llvm.kgpu.fload.component.f32.p4v4f32(<4 x float> addrspace(4)* %p, i32 3, i32 4, i32 0)
  %sum = fadd float %x, %w
  %from = bitcast <4 x float> addrspace(4)* %p to i8 addrspace(4)*
  call void @llvm.memcpy.p1i8.p4i8.i64(i8 addrspace(1)* %to, i8 addrspace(4)* %from, i64 16, i1 false)
  ret float %sum
}

declare float @llvm.kgpu.fload.component.f32.p4v4f32(<4 x float> addrspace(4)*, i32, i32, i32)
declare void @llvm.memcpy.p1i8.p4i8.i64(i8 addrspace(1)*, i8 addrspace(4)*, i64, i1)
