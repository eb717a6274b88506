; A shuffle of three halves becomes a 32-bit shuffle of two, and a 16-bit one.
; RUN: kclc-opt -run=ShuffleVectorizer %s | FileCheck %s

; CHECK-COUNT-1: call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32
; CHECK:         call half @llvm.kgpu.subgroup.fshuffle.f16.f16.f16.i32(half
; CHECK-NOT:     shuffle.v3f16
; CHECK:         ret
define <3 x half> @three(<3 x half> %v, i32 %from, i32 %lane) {
  %r = call <3 x half> @llvm.kgpu.subgroup.fshuffle.v3f16.v3f16.v3f16.i32(<3 x half> %v, i32 %from, i32 0, <3 x half> %v, i32 5, i32 %lane)
  ret <3 x half> %r
}
declare <3 x half> @llvm.kgpu.subgroup.fshuffle.v3f16.v3f16.v3f16.i32(<3 x half>, i32, i32, <3 x half>, i32, i32)

; The second shuffle moves up to the first one.
; CHECK-LABEL: @read_between(
; CHECK:         call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32
; CHECK-NOT:     @llvm.kgpu.subgroup
; CHECK:         ret
define void @read_between(i16 %a, i16 %b, i32 %from, i32 %lane, i16* %p) {
  %x = call i16 @llvm.kgpu.subgroup.ishuffle.i16.i16.i16.i32(i16 %a, i32 %from, i32 0, i16 %a, i32 5, i32 %lane)
  store volatile i16 %x, i16* %p
  %y = call i16 @llvm.kgpu.subgroup.ishuffle.i16.i16.i16.i32(i16 %b, i32 %from, i32 0, i16 %b, i32 5, i32 %lane)
  store volatile i16 %y, i16* %p
  ret void
}

; Not merged: the second shuffle depends on the result of the first one.
; CHECK-LABEL: @one_after_the_other(
; CHECK-COUNT-2: call i16 @llvm.kgpu.subgroup.ishuffle
; CHECK:         ret
define i16 @one_after_the_other(i16 %a, i32 %from, i32 %lane) {
  %x = call i16 @llvm.kgpu.subgroup.ishuffle.i16.i16.i16.i32(i16 %a, i32 %from, i32 0, i16 %a, i32 5, i32 %lane)
  %b = add i16 %x, 1
  %y = call i16 @llvm.kgpu.subgroup.ishuffle.i16.i16.i16.i32(i16 %b, i32 %from, i32 0, i16 %b, i32 5, i32 %lane)
  ret i16 %y
}

; Not merged: the hardware shifts values by a uniform number of
; lanes, which costs less than packing two of them into a word.
; CHECK-LABEL: @same_distance(
; CHECK-COUNT-2: call i16 @llvm.kgpu.subgroup.ishuffle
; CHECK:         ret
define i16 @same_distance(i16 %a, i16 %b, i32 %lane) {
  %x = call i16 @llvm.kgpu.subgroup.ishuffle.i16.i16.i16.i32(i16 %a, i32 4, i32 0, i16 %a, i32 4, i32 %lane)
  %y = call i16 @llvm.kgpu.subgroup.ishuffle.i16.i16.i16.i32(i16 %b, i32 4, i32 0, i16 %b, i32 4, i32 %lane)
  %s = add i16 %x, %y
  ret i16 %s
}
declare i16 @llvm.kgpu.subgroup.ishuffle.i16.i16.i16.i32(i16, i32, i32, i16, i32, i32)
