; 48 values are live across the barriers of a work-group of 512. Some of them are
; rematerialised after the barriers instead of spilled.
; RUN: sed "s/i32 7, i32 15,/i32 7, i32 11,/" %heads/compute.ll > %t.head
; RUN: run-shader --head=%t.head --cycles %s | FileCheck %s --check-prefixes=AGAIN,CHECK
; RUN: run-shader --head=%heads/compute.ll --cycles %s | FileCheck %s --check-prefixes=AGAIN,CHECK

; AGAIN: {{ 0 private}}
; CHECK:      dst[0] = 34616
; CHECK-NEXT: dst[1] = 60712
; CHECK-NEXT: dst[63] = 11400
; CHECK-NEXT: dst[64] = 5944
; CHECK-NEXT: dst[127] = 18568

@tile = internal addrspace(3) global [512 x i32] undef

define internal i32 @sum(<16 x i32> %v16) alwaysinline {
  %l8 = shufflevector <16 x i32> %v16, <16 x i32> undef, <8 x i32> <i32 0, i32 1, i32 2, i32 3, i32 4, i32 5, i32 6, i32 7>
  %h8 = shufflevector <16 x i32> %v16, <16 x i32> undef, <8 x i32> <i32 8, i32 9, i32 10, i32 11, i32 12, i32 13, i32 14, i32 15>
  %v8 = add <8 x i32> %l8, %h8
  %l4 = shufflevector <8 x i32> %v8, <8 x i32> undef, <4 x i32> <i32 0, i32 1, i32 2, i32 3>
  %h4 = shufflevector <8 x i32> %v8, <8 x i32> undef, <4 x i32> <i32 4, i32 5, i32 6, i32 7>
  %v4 = add <4 x i32> %l4, %h4
  %l2 = shufflevector <4 x i32> %v4, <4 x i32> undef, <2 x i32> <i32 0, i32 1>
  %h2 = shufflevector <4 x i32> %v4, <4 x i32> undef, <2 x i32> <i32 2, i32 3>
  %v2 = add <2 x i32> %l2, %h2
  %l1 = shufflevector <2 x i32> %v2, <2 x i32> undef, <1 x i32> <i32 0>
  %h1 = shufflevector <2 x i32> %v2, <2 x i32> undef, <1 x i32> <i32 1>
  %v1 = add <1 x i32> %l1, %h1
  %r = extractelement <1 x i32> %v1, i32 0
  ret i32 %r
}

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 512, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0)
  %p = getelementptr [512 x i32], [512 x i32] addrspace(3)* @tile, i32 0, i32 %i
  %first = insertelement <16 x i32> undef, i32 %i, i32 0
  %all = shufflevector <16 x i32> %first, <16 x i32> undef, <16 x i32> zeroinitializer
  %a = mul <16 x i32> %all, <i32 3, i32 5, i32 7, i32 9, i32 11, i32 13, i32 15, i32 17, i32 19, i32 21, i32 23, i32 25, i32 27, i32 29, i32 31, i32 33>
  %b = xor <16 x i32> %a, <i32 101, i32 102, i32 103, i32 104, i32 105, i32 106, i32 107, i32 108, i32 109, i32 110, i32 111, i32 112, i32 113, i32 114, i32 115, i32 116>
  %c = xor <16 x i32> %a, <i32 201, i32 202, i32 203, i32 204, i32 205, i32 206, i32 207, i32 208, i32 209, i32 210, i32 211, i32 212, i32 213, i32 214, i32 215, i32 216>
  %ab = mul <16 x i32> %a, %b
  %abc = mul <16 x i32> %ab, %c
  %sum = call i32 @sum(<16 x i32> %abc)
  store i32 %sum, i32 addrspace(3)* %p
  call void @llvm.kstr.barrier(i32 1)
  %other = xor i32 %i, 1
  %q = getelementptr [512 x i32], [512 x i32] addrspace(3)* @tile, i32 0, i32 %other
  %neighbour = load i32, i32 addrspace(3)* %q
  call void @llvm.kstr.barrier(i32 1)
  store i32 %neighbour, i32 addrspace(3)* %p
  call void @llvm.kstr.barrier(i32 1)
  %own = load i32, i32 addrspace(3)* %q
  %ac = add <16 x i32> %a, %c
  %ac.b = mul <16 x i32> %ac, %b
  %again = call i32 @sum(<16 x i32> %ac.b)
  %both = xor i32 %own, %again
  %small = and i32 %both, 65535
  %f = sitofp i32 %small to float
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %dp = inttoptr i32 %d to float addrspace(1)*
  %to = getelementptr float, float addrspace(1)* %dp, i32 %i
  store float %f, float addrspace(1)* %to, align 4
  ret void
}

declare void @llvm.kstr.barrier(i32)
