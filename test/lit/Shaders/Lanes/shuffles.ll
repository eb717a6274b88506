; Each lane reads both elements of a vector from another lane, which reverses each 32
; lanes. A group of 128 has several waves, with separate local memory for the exchange.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 1031
; CHECK-NEXT: dst[1] = 1030
; CHECK-NEXT: dst[63] = 1032
; CHECK-NEXT: dst[64] = 1095
; CHECK-NEXT: dst[127] = 1096

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 128, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0)
  %lane = call i32 @llvm.kgpu.get.fiber.id()
  %other = xor i32 %lane, 31
  %first = insertelement <2 x i32> <i32 undef, i32 1000>, i32 %i, i32 0
  %both = call <2 x i32> @llvm.kgpu.subgroup.ishuffle.v2i32.v2i32.v2i32.i32(<2 x i32> %first, i32 %other, i32 0, <2 x i32> %first, i32 5, i32 %lane)
  %number = extractelement <2 x i32> %both, i32 0
  %thousand = extractelement <2 x i32> %both, i32 1
  %sum = add i32 %number, %thousand
  %result = sitofp i32 %sum to float
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %dp = inttoptr i32 %d to float addrspace(1)*
  %to = getelementptr float, float addrspace(1)* %dp, i32 %i
  store float %result, float addrspace(1)* %to, align 4
  ret void
}

declare i32 @llvm.kgpu.get.fiber.id()
declare <2 x i32> @llvm.kgpu.subgroup.ishuffle.v2i32.v2i32.v2i32.i32(<2 x i32>, i32, i32, <2 x i32>, i32, i32)
