; Three offsets precede the bias of a sample. The left half is the texture, moved by one
; texel: images.ll shows it in its place. In the right half, the bias selects level 2 of
; another texture, which is blue.
; RUN: %pixel %s | FileCheck %s
; CHECK:      GGRRBBB.
; CHECK-NEXT: GGRRBB..
; CHECK-NEXT: WWBBBB..
; CHECK-NEXT: WWBB....

define void @main() {
  %uv = call <2 x float> @coordinates()
  %x = extractelement <2 x float> %uv, i32 0
  ; Attributes: offsets (bit 9), two dimensions (bit 5), bindless (bit 0).
  %moved = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v4i32(i32 544, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 1, <2 x float> %uv, <4 x i32> <i32 1, i32 0, i32 0, i32 0>)
  %biased = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v4i32(i32 545, i32 2, i32 4, <2 x i32> <i32 5, i32 5>, i32 1, <2 x float> %uv, <4 x i32> <i32 1, i32 0, i32 0, i32 1065353216>)
  %is.left = fcmp olt float %x, 1.125
  %color = select i1 %is.left, <4 x float> %moved, <4 x float> %biased
  call void @result(<4 x float> %color)
  ret void
}

declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v4i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, <4 x i32>)
