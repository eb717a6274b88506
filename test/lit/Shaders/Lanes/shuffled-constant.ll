; A shuffle from a lane outside the sub-group returns the default operand. Here that is
; the same constant as the value: dst[i] = 5 in the first eight lanes. In the second
; shuffle it isn't, so that all lanes but the first one add 2.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --every-generation -O0 --head=%heads/compute.ll %s | FileCheck %s

; CHECK:      dst[0] = 5
; CHECK-NEXT: dst[1] = 7
; CHECK-NEXT: dst[63] = 2
; CHECK-NEXT: dst[64] = 5
; CHECK-NEXT: dst[127] = 2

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
  %two = call i32 @llvm.kgpu.ishuffle.i32.i32.i32(i32 2, i32 1, i32 0, i32 0, i32 0)
  %sum = add i32 %n, %two
  %x = uitofp i32 %sum to float
  call void @result(float %x)
  ret void
}

declare i32 @llvm.kgpu.get.fiber.id()
declare i32 @llvm.kgpu.ishuffle.i32.i32.i32(i32, i32, i32, i32, i32)
declare i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32, i32, i32, i32, i32, i32)
