; Pixel shaders have no local memory, so lanes take turns in a shuffle. Each pixel reads
; the lane index from the other end of its wave, and is red if both add up to 63. Older
; chips have no lane index in pixel shaders: the lanes count each other.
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
