; Three halves from another lane travel as two of them together and one alone.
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
