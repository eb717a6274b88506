; A driver records the sub-group size for which it compiles. If the chip supports
; several wave sizes, it has to use that one, though a private array would otherwise
; select larger waves. dst[i] = 1000 * the size that the shader reads + the lanes of i's
; sub-group, plus 1,000,000 if the contents of the array are wrong.
; RUN: cat %heads/compute.ll %s | sed 's/i32 64, i32 1, i32 1/i32 128, i32 1, i32 1/; s/%group, 6/%group, 7/' > %t.32.ll
; RUN: sed 's/!{i32 32}/!{i32 64}/' %t.32.ll > %t.64.ll
; RUN: run-shader --chip=0x06010000 %t.32.ll | FileCheck %s -DSIZE=32032
; RUN: run-shader --every-generation %t.64.ll | FileCheck %s -DSIZE=64064
; This chip has sub-groups of 64 lanes, whatever the module records.
; RUN: sed '/subgroupsize = /d' %t.32.ll > %t.any.ll
; RUN: run-shader --chip=0x44021400 %t.any.ll | FileCheck %s -DSIZE=64064
; RUN: run-shader --chip=0x44021400 %t.32.ll | FileCheck %s -DSIZE=64064
; CHECK:      dst[0] = [[SIZE]]
; CHECK-NEXT: dst[1] = [[SIZE]]
; CHECK-NEXT: dst[63] = [[SIZE]]
; CHECK-NEXT: dst[64] = [[SIZE]]
; CHECK-NEXT: dst[127] = [[SIZE]]

define void @main() {
  %array = alloca [64 x i32]
  %i = call i32 @item()
  br label %fill

fill:
  %k = phi i32 [ 0, %0 ], [ %next, %fill ]
  %to = getelementptr [64 x i32], [64 x i32]* %array, i32 0, i32 %k
  %value = mul i32 %k, %i
  store i32 %value, i32* %to
  %next = add i32 %k, 1
  %more = icmp ult i32 %next, 64
  br i1 %more, label %fill, label %end

end:
  %j = and i32 %i, 63
  %from = getelementptr [64 x i32], [64 x i32]* %array, i32 0, i32 %j
  %x = load i32, i32* %from
  %right = mul i32 %j, %i
  %differs = icmp ne i32 %x, %right
  %wrong = select i1 %differs, i32 1000000, i32 0
  %size = call i32 @llvm.kgpu.get.subgroup.size.i32()
  %lanes = call i32 @llvm.kgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 1)
  %high = mul i32 %size, 1000
  %low = add i32 %lanes, %wrong
  %sum = add i32 %high, %low
  %result = sitofp i32 %sum to float
  call void @result(float %result)
  ret void
}
declare i32 @llvm.kgpu.get.subgroup.size.i32()
declare i32 @llvm.kgpu.subgroup.reduce.int.i32(i32, i32, i32)
!kgpu.subgroupsize = !{!0}
!0 = !{i32 32}
