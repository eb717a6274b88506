; Accesses to an image with one channel only transfer that one: the others are read as
; 0, 0 and 1. The words of a buffer without a format are integers.
; RUN: run-shader --assembly --head=%heads/compute.ll %s | FileCheck %s

; CHECK: ldib.u32.1d.untyped.unpacked.1.
; CHECK: stib.f32.2d.typed.unpacked.1.
; CHECK: ldib.f32.2d.typed.unpacked.1.

@image = external constant i8

define void @main() {
  %i = call i32 @item()
  %word = call <1 x float> @llvm.kgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 0, i32 %i)
  %x = extractelement <1 x float> %word, i32 0
  %at = insertelement <2 x i32> zeroinitializer, i32 %i, i32 0
  %new = insertelement <4 x float> zeroinitializer, float %x, i32 0
  ; The image has two dimensions; floats (1), read and written (64 + 128), one channel
  ; (256).
  call void @llvm.kgpu.image.store.p0i8.v2i32.v4f32(i8* @image, <2 x i32> %at, i32 0, <4 x float> %new, <2 x i32> <i32 6, i32 449>, i32 -1, i32 0)
  %texel = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at, i32 0, <2 x i32> <i32 6, i32 449>, i32 -1, i32 0)
  %red = extractelement <4 x float> %texel, i32 0
  %alpha = extractelement <4 x float> %texel, i32 3
  %sum = fadd float %red, %alpha
  call void @result(float %sum)
  ret void
}

declare <1 x float> @llvm.kgpu.load.uav.v1f32.i32(i32, i32, i32, i32)
declare <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8*, <2 x i32>, i32, <2 x i32>, i32, i32)
declare void @llvm.kgpu.image.store.p0i8.v2i32.v4f32(i8*, <2 x i32>, i32, <4 x float>, <2 x i32>, i32, i32)

!kgpu.symbols.const = !{!0}
!0 = !{i8* @image, i32 15, i32 4, i64 0, i32 4}
