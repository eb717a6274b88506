; The driver has recorded sub-groups of 32, but the chip always executes 64 lanes
; together. Sub-group functions have to agree on the size: dst[i] = 1000 * the lanes in
; a reduction + the lanes in a ballot.
; RUN: run-shader --chip=0x07020000 --head=%heads/compute.ll %s | FileCheck %s

; CHECK:      dst[0] = 64064
; CHECK-NEXT: dst[1] = 64064
; CHECK-NEXT: dst[63] = 64064

define void @main() {
  %sum = call i32 @llvm.kgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 1)
  %votes = call <4 x i32> @llvm.kgpu.subgroup.ballot(i1 true)
  %size = call i32 @llvm.kgpu.get.max.sub.group.size()
  %count = call i32 @llvm.kgpu.sub.group.ballot.bit.count(<4 x i32> %votes, i32 0, i32 %size, <4 x i32> zeroinitializer)
  %high = mul i32 %sum, 1000
  %both = add i32 %high, %count
  %x = uitofp i32 %both to float
  call void @result(float %x)
  ret void
}

declare i32 @llvm.kgpu.subgroup.reduce.int.i32(i32, i32, i32)
declare <4 x i32> @llvm.kgpu.subgroup.ballot(i1)
declare i32 @llvm.kgpu.get.max.sub.group.size()
declare i32 @llvm.kgpu.sub.group.ballot.bit.count(<4 x i32>, i32, i32, <4 x i32>)
!kgpu.subgroupsize = !{!0}
!0 = !{i32 32}
