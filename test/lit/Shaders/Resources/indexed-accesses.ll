; Intrinsics for accesses in the hardware's form support any address and any vector.
; Their index is in bytes, or in vectors on older GPUs: dst[2 * n] = src[n + 2] and the
; next element.
; RUN: run-shader --head=%heads/compute.ll %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --chip=0x07020000 %s | FileCheck %s
; RUN: sed "s/shl i32 %%n, ./add i32 %%n, 0/; s/i32 8, i32 0)/i32 1, i32 2)/; s/i32 0, i32 0)/i32 2, i32 0)/" %s > %t.ll
; RUN: run-shader --head=%heads/compute.ll --chip=0x06010000 %t.ll | FileCheck %s

; CHECK:      dst[0] = 2
; CHECK-NEXT: dst[1] = 3
; CHECK-NEXT: dst[63] = 34
; CHECK-NEXT: dst[64] = 34
; CHECK-NEXT: dst[127] = 66

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %n = call i32 @llvm.opencl.get.local.id(i32 0)
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sp = inttoptr i32 %s to float addrspace(1)*
  %from = shl i32 %n, 2
  %v = call <2 x float> @llvm.kgpu.fldga.v2f32.p1f32(float addrspace(1)* %sp, i32 %from, i32 8, i32 0)
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %dp = inttoptr i32 %d to float addrspace(1)*
  %to = shl i32 %n, 3
  call void @llvm.kgpu.fstga.v2f32.p1f32(<2 x float> %v, float addrspace(1)* %dp, i32 %to, i32 0, i32 0)
  ret void
}

declare <2 x float> @llvm.kgpu.fldga.v2f32.p1f32(float addrspace(1)*, i32, i32, i32)
declare void @llvm.kgpu.fstga.v2f32.p1f32(<2 x float>, float addrspace(1)*, i32, i32, i32)
