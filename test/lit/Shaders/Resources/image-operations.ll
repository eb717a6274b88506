; Operations on two images: their indexes are immediates or variable, and each image has
; a separate base. Operands that don't fit into the instruction are in a1.
; RUN: run-shader --assembly --head=%heads/pixel.ll %s | FileCheck %s

; Older chips lack the last operations.
; RUN: not run-shader --chip=0x07020000 --assembly --head=%heads/pixel.ll %s 2>&1 | FileCheck %s --check-prefix=OLDER
; OLDER: error: An image operation that the chip lacks in instruction selection:

define void @main() {
  %uv = call <2 x float> @coordinates()
  ; a1 contains base 2 and index 2 of the sampler, and index 10 and base 3 of the second
  ; image.
  ; CHECK:      mova1 a1, h(25874);
  ; CHECK:      img_bindless.sad.s2en.mode7.base2 (f32)(xyzw)
  %a = call <4 x float> @llvm.kgpu.texture.img.v4f32.v3i32.v2f32.v2f32(i32 33, i32 2, i32 2, i32 3, <3 x i32> <i32 1, i32 2, i32 10>, i32 2, <2 x float> %uv, <2 x float> %uv)
  ; CHECK:      img_bindless.macrosad.s2en.mode2.base0 (f32)(xyzw)
  %u = extractelement <2 x float> %uv, i32 0
  %n = fptoui float %u to i32
  %names = insertelement <3 x i32> <i32 1, i32 2, i32 3>, i32 %n, i32 0
  %b = call <4 x float> @llvm.kgpu.texture.img.v4f32.v3i32.v2f32.v2f32(i32 33, i32 0, i32 0, i32 0, <3 x i32> %names, i32 6, <2 x float> %uv, <2 x float> %uv)
  ; CHECK: img.macrossd.s34 (f32)(xyzw)
  %c = call <4 x float> @llvm.kgpu.texture.img.v4f32.v3i32.v2f32.v2f32(i32 32, i32 -1, i32 -1, i32 -1, <3 x i32> <i32 1, i32 2, i32 3>, i32 7, <2 x float> %uv, <2 x float> %uv)
  ; CHECK: img.pack4sad.s34 (f32)(xyzw)
  %d = call <4 x float> @llvm.kgpu.texture.img.v4f32.v3i32.v2f32.v2f32(i32 32, i32 -1, i32 -1, i32 -1, <3 x i32> <i32 1, i32 2, i32 3>, i32 8, <2 x float> %uv, <2 x float> %uv)
  ; CHECK: img_bindless.pack4ssd.s2en.mode7.base2 (f32)(xyzw)
  %e = call <4 x float> @llvm.kgpu.texture.img.v4f32.v3i32.v2f32.v2f32(i32 33, i32 2, i32 2, i32 3, <3 x i32> <i32 1, i32 2, i32 10>, i32 9, <2 x float> %uv, <2 x float> %uv)
  %ab = fadd <4 x float> %a, %b
  %cd = fadd <4 x float> %c, %d
  %abcd = fadd <4 x float> %ab, %cd
  %all = fadd <4 x float> %abcd, %e
  call void @result(<4 x float> %all)
  ret void
}

declare <4 x float> @llvm.kgpu.texture.img.v4f32.v3i32.v2f32.v2f32(i32, i32, i32, i32, <3 x i32>, i32, <2 x float>, <2 x float>)
