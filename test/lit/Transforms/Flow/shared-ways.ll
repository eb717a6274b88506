; RUN: kclc-opt -run=speculate-arms %s | FileCheck %s

; What the ways behind a branch have in common.
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
declare i32 @llvm.opencl.get.global.id(i32)
declare float @llvm.kgpu.rcp.f32(float)

; All lanes read, those without a neighbour their own element.
; CHECK-LABEL: @neighbour(
; CHECK: %[[OTHER:.*]] = select i1 %c, i32 %j, i32 %i
; CHECK: %[[PLACE:.*]] = getelementptr inbounds float, float addrspace(1)* %a, i32 %[[OTHER]]
; CHECK: %x = load float, float addrspace(1)* %[[PLACE]]
; CHECK: select i1 %c, float %x, float 0.000000e+00
; CHECK-NOT: br i1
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
  %y = load float, float addrspace(1)* %p
  %s = fadd float %r, %y
  store float %s, float addrspace(1)* %p
  ret void
}

; There is no memory that the others surely reach.
; CHECK-LABEL: @unknown(
; CHECK: br i1 %c
define spir_kernel void @unknown(float addrspace(1)* %a) {
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %c = icmp sgt i32 %i, 0
  br i1 %c, label %arm, label %end
arm:
  %q = getelementptr inbounds float, float addrspace(1)* %a, i32 %i
  %x = load float, float addrspace(1)* %q
  br label %end
end:
  %r = phi float [ 0.0, %0 ], [ %x, %arm ]
  %s = fptosi float %r to i32
  call void @use(i32 %s)
  ret void
}
declare void @use(i32)

; Both ways divide by one number, and write to one place.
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
