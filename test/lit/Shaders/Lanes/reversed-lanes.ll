; Lanes exchange values with those at the other end of the sub-group. It has 64 lanes on
; all chips: those with waves of 32 use double waves.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 63
; CHECK-NEXT: dst[1] = 62
; CHECK-NEXT: dst[63] = 0
; CHECK-NEXT: dst[64] = 127
; CHECK-NEXT: dst[127] = 64

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %i = call i32 @item()
  %lane = call i32 @llvm.kgpu.get.fiber.id()
  %other = sub i32 63, %lane
  %number = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %i, i32 %other, i32 0, i32 %i, i32 5, i32 %lane)
  %x = sitofp i32 %number to float
  call void @result(float %x)
  ret void
}

declare i32 @llvm.kgpu.get.fiber.id()
declare i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32, i32, i32, i32, i32, i32)
