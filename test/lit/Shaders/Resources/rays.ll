; A loop over the nodes of a tree, as in a ray query. The hardware's intersection isn't
; known: the model returns the first word of the node, both numbers, and the sums
; x0 + 2 x1 + 3 x2 + 4 x3 and 5 x4 + ... + 8 x7 of the ray's components.
; RUN: run-shader --head=%heads/compute.ll %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --64 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --chip=0x07020000 -O0 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --chip=0x07020000 --64 --registers=12 %s | FileCheck %s

; Nodes 1 to 4 of the buffer contain their numbers. For each of them, n, the result has
; 100 n + n + 1 + i + (i + 3 * n) + 8 n, where the ray begins with i and x2 and x7 are n.
; CHECK:      dst[0] = 1124
; CHECK-NEXT: dst[1] = 1132
; CHECK:      dst[127] = 2140

define void @main() {
entry:
  %i = call i32 @item()
  %tree = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %nodes = inttoptr i32 %tree to float addrspace(1)*
  %x = uitofp i32 %i to float
  %origin = insertelement <8 x float> zeroinitializer, float %x, i32 0
  br label %loop

loop:
  %n = phi i32 [ 1, %entry ], [ %next, %loop ]
  %ray = phi <8 x float> [ %origin, %entry ], [ %ray.next, %loop ]
  %sum = phi float [ 0.0, %entry ], [ %sum.next, %loop ]
  %y = uitofp i32 %n to float
  %ray.2 = insertelement <8 x float> %ray, float %y, i32 2
  %ray.7 = insertelement <8 x float> %ray.2, float %y, i32 7
  %node = getelementptr float, float addrspace(1)* %nodes, i32 %n
  %next = add i32 %n, 1
  %hit = call <8 x i32> @llvm.kgpu.rtu.p1f32(float addrspace(1)* %node, i32 %next, <8 x float> %ray.7, i32 %i)
  %floats = bitcast <8 x i32> %hit to <8 x float>
  %first = extractelement <8 x float> %floats, i32 0
  %number.1 = extractelement <8 x i32> %hit, i32 1
  %number.2 = extractelement <8 x i32> %hit, i32 2
  %sum.1 = extractelement <8 x float> %floats, i32 3
  %sum.2 = extractelement <8 x float> %floats, i32 4
  %numbers = add i32 %number.1, %number.2
  %a = uitofp i32 %numbers to float
  %b = fmul float %first, 100.0
  %ab = fadd float %a, %b
  %c = fadd float %sum.1, %sum.2
  %abc = fadd float %ab, %c
  %sum.next = fadd float %sum, %abc
  ; The next ray begins where this one has ended: at the same place.
  %end = fsub float %sum.1, %sum.1
  %start = fadd float %x, %end
  %ray.next = insertelement <8 x float> %ray.7, float %start, i32 0
  %more = icmp ult i32 %n, 4
  br i1 %more, label %loop, label %end.of.tree

end.of.tree:
  call void @result(float %sum.next)
  ret void
}

declare <8 x i32> @llvm.kgpu.rtu.p1f32(float addrspace(1)*, i32, <8 x float>, i32)
