; A driver records the size of sub-groups for which it compiles. Then that many lanes
; run together, where the chip has a choice: dst[i] = the lanes of i's sub-group.
; RUN: cat %heads/compute.ll %s | sed 's/i32 64, i32 1, i32 1/i32 128, i32 1, i32 1/; s/%group, 6/%group, 7/' > %t.32.ll
; RUN: sed 's/!{i32 32}/!{i32 64}/' %t.32.ll > %t.64.ll
; RUN: run-shader --chip=0x06010000 %t.32.ll | FileCheck %s -DSIZE=32
; RUN: run-shader --chip=0x06010000 %t.64.ll | FileCheck %s -DSIZE=64
; RUN: run-shader --chip=0x07020000 %t.64.ll | FileCheck %s -DSIZE=64
; RUN: run-shader --chip=0x44021400 %t.64.ll | FileCheck %s -DSIZE=64
; CHECK:      dst[0] = [[SIZE]]
; CHECK-NEXT: dst[1] = [[SIZE]]
; CHECK-NEXT: dst[63] = [[SIZE]]
; CHECK-NEXT: dst[64] = [[SIZE]]
; CHECK-NEXT: dst[127] = [[SIZE]]

define void @main() {
  %sum = call i32 @llvm.kgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 1)
  %x = sitofp i32 %sum to float
  call void @result(float %x)
  ret void
}
declare i32 @llvm.kgpu.subgroup.reduce.int.i32(i32, i32, i32)
!kgpu.subgroupsize = !{!0}
!0 = !{i32 32}
