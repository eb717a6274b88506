; Pixels have no local memory: each reads the one at the other end of its wave, in
; turns. Where their numbers give 63, the pixel is red.
; Older chips have no lane numbers there: the lanes count each other.
; RUN: %pixel %s | FileCheck %s

; CHECK:      position[2]
; CHECK-NEXT: RRRRRRR.
; CHECK-NEXT: RRRRRR..

define void @main() {
  %lane = call i32 @llvm.kgpu.get.fiber.id()
  %other = sub i32 63, %lane
  %number = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %lane, i32 %other, i32 0, i32 %lane, i32 5, i32 %lane)
  %sum = add i32 %number, %lane
  %good = icmp eq i32 %sum, 63
  %red = select i1 %good, float 1.0, float 0.0
  %color = insertelement <4 x float> zeroinitializer, float %red, i32 0
  call void @result(<4 x float> %color)
  ret void
}

declare i32 @llvm.kgpu.get.fiber.id()
declare i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32, i32, i32, i32, i32, i32)
