; Shuffles within blocks of four or eight lanes. Each lane reads the third one of its
; block, so the results differ although the index is the same in all lanes.
; dst[i] = 100 * the result of eight lanes + that of four.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 202
; CHECK-NEXT: dst[1] = 202
; CHECK-NEXT: dst[63] = 5862
; CHECK-NEXT: dst[64] = 202
; CHECK-NEXT: dst[127] = 5862

define void @main() {
  %local = call i32 @llvm.opencl.get.local.id(i32 0)
  %lane = call i32 @llvm.kgpu.get.fiber.id()
  %four = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %local, i32 2, i32 1, i32 %local, i32 5, i32 %lane)
  %eight = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %local, i32 2, i32 2, i32 %local, i32 5, i32 %lane)
  %high = mul i32 %eight, 100
  %sum = add i32 %high, %four
  %x = uitofp i32 %sum to float
  call void @result(float %x)
  ret void
}

declare i32 @llvm.kgpu.get.fiber.id()
declare i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32, i32, i32, i32, i32, i32)
