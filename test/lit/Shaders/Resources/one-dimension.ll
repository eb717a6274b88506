; For one-dimensional images, the texture unit needs 0 as the second coordinate,
; followed by the layer, also if the driver passes four coordinates for all images.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE

; Green of the texel in column i & 1 of the first row. Only the second one is green.
; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 1
; CODE: isam r{{[0-9.xyzw]+}}, [[AT:r[0-9.xyzw]+]] | [[AT]]=0 [[AT]]=0 [[AT]]=5

define void @main() {
  %i = call i32 @item()
  %column = and i32 %i, 1
  %at0 = insertelement <4 x i32> zeroinitializer, i32 %column, i32 0
  %high = lshr i32 %i, 20
  %layer = add i32 %high, 5
  %at = insertelement <4 x i32> %at0, i32 %layer, i32 1
  ; Attributes: an image (bit 22), with layers (bit 10), one dimension (bit 4).
  %texel = call <4 x float> @llvm.kgpu.isample.v4f32.v2i32.v4i32.i32(i32 4195344, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <4 x i32> %at, i32 0)
  %green = extractelement <4 x float> %texel, i32 1
  call void @result(float %green)
  ret void
}

declare <4 x float> @llvm.kgpu.isample.v4f32.v2i32.v4i32.i32(i32, i32, i32, <2 x i32>, i32, <4 x i32>, i32)
