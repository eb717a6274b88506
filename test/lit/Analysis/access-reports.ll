; The report about slow memory accesses: offsets between consecutive accesses and between adjacent
; work-items, the shape of all accesses, and hints for better locality.
; RUN: kclc-opt -analyze -run=mapa -enable-gmem -enable-lmem -func=k %s | FileCheck %s

; CHECK:      Memory access pattern analysis for function 'k':
; CHECK-NEXT: in,X,Y,WG-X,WG-Y
; CHECK-NEXT: Access 0,-,-,1,0
; CHECK-NEXT: Access 1-Access 0,1,0,1,0
; CHECK-NEXT: Access 2-Access 1,(-1 + n),0,1,0
; CHECK-NEXT: out,X,Y,WG-X,WG-Y
; CHECK-NEXT: Access 0,-,-,NX,0
; CHECK-NEXT: Access 1-Access 0,8,0,NX,0
; CHECK-NEXT: Buffer,Access Shape,Explanation
; CHECK-NEXT: in,3,Complex, *Access 2: Distance at X to previous access is not computable
; CHECK-EMPTY:
; CHECK-NEXT: out,2,Column/Stride,
; CHECK-NEXT: Buffer,Locality Improvement Hint
; CHECK-NEXT: in,* Access : Has distance 1 at X dimension. Can be vectorized.
; CHECK-EMPTY:
; CHECK-NEXT: out, * Access 0 - 1: Large strided (stride > 2) access.
; CHECK:      tile,X,Y,WG-X,WG-Y
; CHECK-NEXT: Access 0,-,-,0,0

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"

define void @k(float addrspace(1)* %in, float addrspace(1)* %out, float addrspace(3)* %tile, i32 %n) {
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %size = call i32 @llvm.opencl.get.global.size(i32 0)
  %p0 = getelementptr float, float addrspace(1)* %in, i32 %x
  %a = load float, float addrspace(1)* %p0
  %x1 = add i32 %x, 1
  %p1 = getelementptr float, float addrspace(1)* %in, i32 %x1
  %b = load float, float addrspace(1)* %p1
  %xn = add i32 %x, %n
  %p2 = getelementptr float, float addrspace(1)* %in, i32 %xn
  %c = load float, float addrspace(1)* %p2
  %ab = fadd float %a, %b
  %abc = fadd float %ab, %c
  %row = mul i32 %x, %size
  %q0 = getelementptr float, float addrspace(1)* %out, i32 %row
  store float %ab, float addrspace(1)* %q0
  %row8 = add i32 %row, 8
  %q1 = getelementptr float, float addrspace(1)* %out, i32 %row8
  store float %abc, float addrspace(1)* %q1
  store float %abc, float addrspace(3)* %tile
  ret void
}

; CHECK-NEXT: Buffer,Access Shape,Explanation
; CHECK-NEXT: tile,1,Point,
; CHECK-NEXT: Memory access pattern analysis for function 'other':
; CHECK-NOT:  Buffer
define void @other(float addrspace(1)* %in) {
  store float 0.0, float addrspace(1)* %in
  ret void
}

declare i32 @llvm.opencl.get.global.id(i32)
declare i32 @llvm.opencl.get.global.size(i32)
