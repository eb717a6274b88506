; RUN: kclc-opt -run=speculate-arms %s | FileCheck %s

; If-conversion of branches whose paths have operations in common.
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
declare i32 @llvm.opencl.get.global.id(i32)
declare float @llvm.kgpu.rcp.f32(float)

; All lanes load, those without a neighbour from their own element. That allows both loads to be
; pending at the same time.
; CHECK-LABEL: @neighbours(
; CHECK: %[[OTHER:.*]] = select i1 %c, i32 %j, i32 %i
; CHECK: %[[PLACE:.*]] = getelementptr inbounds float, float addrspace(1)* %a, i32 %[[OTHER]]
; CHECK: %x = load float, float addrspace(1)* %[[PLACE]]
; CHECK: select i1 %c, float %x, float 0.000000e+00
; CHECK-NOT: br i1
; CHECK: select i1 %d, float %y, float 0.000000e+00
; CHECK-NOT: br i1
define spir_kernel void @neighbours(float addrspace(1)* %a, i32 %n) {
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %c = icmp sgt i32 %i, 0
  br i1 %c, label %left, label %middle
left:
  %j = add nsw i32 %i, -1
  %q = getelementptr inbounds float, float addrspace(1)* %a, i32 %j
  %x = load float, float addrspace(1)* %q
  br label %middle
middle:
  %l = phi float [ 0.0, %0 ], [ %x, %left ]
  %d = icmp slt i32 %i, %n
  br i1 %d, label %right, label %end
right:
  %k = add nsw i32 %i, 1
  %s = getelementptr inbounds float, float addrspace(1)* %a, i32 %k
  %y = load float, float addrspace(1)* %s
  br label %end
end:
  %r = phi float [ 0.0, %middle ], [ %y, %right ]
  %p = getelementptr inbounds float, float addrspace(1)* %a, i32 %i
  %z = load float, float addrspace(1)* %p
  %t = fadd float %l, %r
  %u = fadd float %t, %z
  store float %u, float addrspace(1)* %p
  ret void
}

; A single load isn't speculated, since it would wait for the select of its address.
; CHECK-LABEL: @neighbour(
; CHECK: br i1 %c
define spir_kernel void @neighbour(float addrspace(1)* %a) {
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %c = icmp sgt i32 %i, 0
  br i1 %c, label %arm, label %end
arm:
  %j = add nsw i32 %i, -1
  %q = getelementptr inbounds float, float addrspace(1)* %a, i32 %j
  %x = load float, float addrspace(1)* %q
  br label %end
end:
  %r = phi float [ 0.0, %0 ], [ %x, %arm ]
  %p = getelementptr inbounds float, float addrspace(1)* %a, i32 %i
  store float %r, float addrspace(1)* %p
  ret void
}

; Not speculated: there is no address that the other lanes can safely load from.
; CHECK-LABEL: @unknown(
; CHECK: br i1 %c
; CHECK: br i1 %d
define spir_kernel void @unknown(float addrspace(1)* %a, i32 %n) {
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %q = getelementptr inbounds float, float addrspace(1)* %a, i32 %i
  %c = icmp sgt i32 %i, 0
  br i1 %c, label %first, label %middle
first:
  %x = load float, float addrspace(1)* %q
  br label %middle
middle:
  %l = phi float [ 0.0, %0 ], [ %x, %first ]
  %d = icmp slt i32 %i, %n
  br i1 %d, label %second, label %end
second:
  %p = getelementptr inbounds float, float addrspace(1)* %q, i32 %n
  %y = load float, float addrspace(1)* %p
  br label %end
end:
  %r = phi float [ 1.0, %middle ], [ %y, %second ]
  %s = fadd float %l, %r
  %t = fptosi float %s to i32
  call void @use(i32 %t)
  ret void
}
declare void @use(i32)

; Both paths compute the same reciprocal, and store to the same address.
; CHECK-LABEL: @quotients(
; CHECK-COUNT-1: call float @llvm.kgpu.rcp
; CHECK-NOT: call float @llvm.kgpu.rcp
; CHECK-COUNT-1: store float
; CHECK-NOT: store float
define spir_kernel void @quotients(float addrspace(1)* %a, float %d) {
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %c = icmp sgt i32 %i, 9
  br i1 %c, label %more, label %less
more:
  %n = sitofp i32 %i to float
  %u = call float @llvm.kgpu.rcp.f32(float %d)
  %x = fmul float %n, %u
  %p = getelementptr inbounds float, float addrspace(1)* %a, i32 %i
  store float %x, float addrspace(1)* %p
  br label %end
less:
  %v = call float @llvm.kgpu.rcp.f32(float %d)
  %q = getelementptr inbounds float, float addrspace(1)* %a, i32 %i
  store float %v, float addrspace(1)* %q
  br label %end
end:
  ret void
}
