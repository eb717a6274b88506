; RUN: kclc-opt -run=kgpu-constant-buffers %s | FileCheck %s

; Records the size of constant buffers. The kernel reads 40 bytes of
; its second argument. The accessed size of the third one depends on a
; variable index, and the fourth one is passed to an unknown function.
; CHECK: !max_constant_size = !{![[ENTRY:[0-9]+]]}
; CHECK: ![[ENTRY]] = !{void {{.*}} @k, ![[SIZES:[0-9]+]]}
; CHECK: ![[SIZES]] = !{i32 1, i32 40}

define void @k(i32 %i, float addrspace(2)* %a, float addrspace(2)* %b, float addrspace(2)* %c) "kgpu.attr"="kernel" {
  %p = getelementptr float, float addrspace(2)* %a, i32 8
  %v = bitcast float addrspace(2)* %p to <2 x i32> addrspace(2)*
  %x = load <2 x i32>, <2 x i32> addrspace(2)* %v
  %y = load float, float addrspace(2)* %p
  %q = getelementptr float, float addrspace(2)* %b, i32 %i
  %z = load float, float addrspace(2)* %q
  call void @f(float addrspace(2)* %c)
  ret void
}
declare void @f(float addrspace(2)*)
