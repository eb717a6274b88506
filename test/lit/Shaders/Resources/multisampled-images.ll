; Fetches from images with 4 samples per texel, 4 x 4 texels and, in the array, 3 layers.
; Each sample contains its index: x + 4 * y + 16 * (sample + 4 * layer).
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --every-generation -O0 --head=%heads/compute.ll %s | FileCheck %s

; x = i % 4, y = i / 4 % 4. For i = 1, sample 1 and 2: 17, and 1 + 16 * 10. For i = 127,
; samples 3 and 0: 63, and 15 + 16 * 8. The fraction is the column of the first sample.
; CHECK:      dst[0] = 143.875
; CHECK-NEXT: dst[1] = 178.375
; CHECK:      dst[127] = 206.125

@plain = external constant i8
@array = external constant i8

define void @main() {
  %i = call i32 @item()
  %x = and i32 %i, 3
  %rest = lshr i32 %i, 2
  %y = and i32 %rest, 3
  %at.x = insertelement <3 x i32> undef, i32 %x, i32 0
  %at.y = insertelement <3 x i32> %at.x, i32 %y, i32 1
  %at = insertelement <3 x i32> %at.y, i32 2, i32 2
  %xy = shufflevector <3 x i32> %at, <3 x i32> undef, <2 x i32> <i32 0, i32 1>
  %next = add i32 %x, 1
  %sample = and i32 %next, 3
  ; Operands: the image, coordinates, sample, kind and access of the image, base and
  ; offset.
  %a = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @plain, <2 x i32> %xy, i32 %x, <2 x i32> <i32 8, i32 65>, i32 -1, i32 0)
  %b = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v3i32(i8* @array, <3 x i32> %at, i32 %sample, <2 x i32> <i32 9, i32 65>, i32 -1, i32 0)
  %sum = fadd <4 x float> %a, %b
  %texels = extractelement <4 x float> %sum, i32 0
  %place = call <2 x float> @llvm.kgpu.texture.getpos.v2f32(i32 32, i32 -1, i32 24, i32 %x)
  %column = extractelement <2 x float> %place, i32 0
  %r = fadd float %texels, %column
  call void @result(float %r)
  ret void
}

declare <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8*, <2 x i32>, i32, <2 x i32>, i32, i32)
declare <2 x float> @llvm.kgpu.texture.getpos.v2f32(i32, i32, i32, i32)
declare <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v3i32(i8*, <3 x i32>, i32, <2 x i32>, i32, i32)

!kgpu.symbols.const = !{!0, !1}
!0 = !{i8* @plain, i32 15, i32 4, i64 24, i32 4}
!1 = !{i8* @array, i32 15, i32 4, i64 25, i32 4}
