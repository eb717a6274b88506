; A shuffle from a lane outside the sub-group returns the default operand. Here that is
; the same constant as the value: dst[i] = 5 in the first eight lanes.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --every-generation -O0 --head=%heads/compute.ll %s | FileCheck %s

; CHECK:      dst[0] = 5
; CHECK-NEXT: dst[1] = 5
; CHECK-NEXT: dst[63] = 0
; CHECK-NEXT: dst[64] = 5
; CHECK-NEXT: dst[127] = 0

define void @main() {
entry:
  %lane = call i32 @llvm.kgpu.get.fiber.id()
  %is.first = icmp ult i32 %lane, 8
  br i1 %is.first, label %ask, label %store
ask:
  %distance = add i32 %lane, 1
  %given = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 5, i32 %distance, i32 0, i32 5, i32 0, i32 %lane)
  br label %store
store:
  %n = phi i32 [ %given, %ask ], [ 0, %entry ]
  %x = uitofp i32 %n to float
  call void @result(float %x)
  ret void
}

declare i32 @llvm.kgpu.get.fiber.id()
declare i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32, i32, i32, i32, i32, i32)
