; A pointer in a uniform variable, with a different value for each group: src[0] or
; src[10].
; RUN: %compute %s | FileCheck %s
; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 0
; CHECK-NEXT: dst[63] = 0
; CHECK-NEXT: dst[64] = 10
; CHECK-NEXT: dst[127] = 10

@g = internal addrspace(5) global float addrspace(1)* undef
define void @main() {
  %i = call i32 @item()
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %g = call i32 @llvm.opencl.get.group.id(i32 0)
  %odd = icmp eq i32 %g, 1
  br i1 %odd, label %a, label %b
a:
  %s2 = add i32 %s, 40
  %p = inttoptr i32 %s2 to float addrspace(1)*
  store float addrspace(1)* %p, float addrspace(1)* addrspace(5)* @g
  br label %c
b:
  %q = inttoptr i32 %s to float addrspace(1)*
  store float addrspace(1)* %q, float addrspace(1)* addrspace(5)* @g
  br label %c
c:
  %w = load float addrspace(1)*, float addrspace(1)* addrspace(5)* @g
  %f = load float, float addrspace(1)* %w
  call void @result(float %f)
  ret void
}
