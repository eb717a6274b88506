; With aliases, samples can read constant registers, but not together with registers of
; another width: the variable index of a texture is in a half register, its coordinate
; in a full one. dst[i] = 2.
; RUN: run-shader --set=44=1 --head=%heads/compute.ll --chip=0x08010000 %s | FileCheck %s
; RUN: run-shader --set=44=1 --head=%heads/compute.ll %s | FileCheck %s

; CHECK:      dst[0] = 2
; CHECK-NEXT: dst[1] = 2

define void @main() {
  %i = call i32 @item()
  ; 1 in all work-items, which isn't known at compile time.
  %high = lshr i32 %i, 20
  %slot = add i32 %high, 1
  %slots0 = insertelement <2 x i32> undef, i32 %slot, i32 0
  %slots = insertelement <2 x i32> %slots0, i32 0, i32 1
  ; The preamble stores this to a constant register.
  %three = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %more = fdiv float 17.0, %three
  %root = call float @llvm.sqrt.f32(float %more)
  %at = fptoui float %root to i32
  %x = call <4 x float> @llvm.kgpu.isample.v4f32.v2i32.i32.i32(i32 20, i32 -1, i32 -1, <2 x i32> %slots, i32 0, i32 %at, i32 0)
  %x0 = extractelement <4 x float> %x, i32 0
  call void @result(float %x0)
  ret void
}

declare float @llvm.sqrt.f32(float)
declare <4 x float> @llvm.kgpu.isample.v4f32.v2i32.i32.i32(i32, i32, i32, <2 x i32>, i32, i32, i32)
