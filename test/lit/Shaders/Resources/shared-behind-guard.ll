; The driver has marked the texture of a sample as uniform, which is only true for the
; lanes that execute it: the sample must not be hoisted above the branch. Lanes below 8
; would select a red texel, the others select a blue one, which counts 10.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 1
; CHECK-NEXT: dst[63] = 10
; CHECK-NEXT: dst[64] = 64
; CHECK-NEXT: dst[127] = 10

define void @main() {
  %i = call i32 @item()
  %lane = and i32 %i, 63
  %has.left = icmp ult i32 %lane, 8
  br i1 %has.left, label %end, label %work
work:
  %high = and i32 %lane, 56
  %is.low = icmp eq i32 %high, 0
  %id = select i1 %is.low, i32 3, i32 4
  %ids0 = insertelement <2 x i32> undef, i32 %id, i32 0
  %ids = insertelement <2 x i32> %ids0, i32 3, i32 1
  %texel = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 33, i32 2, i32 4, <2 x i32> %ids, i32 2, <2 x float> <float 0.25, float 0.25>, i32 0), !kgpu.uniform.resource.access !0
  %red = extractelement <4 x float> %texel, i32 0
  %blue = extractelement <4 x float> %texel, i32 2
  %blue10 = fmul float %blue, 10.0
  %both = fadd float %red, %blue10
  call void @result(float %both)
  br label %end
end:
  ret void
}

declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
!0 = !{}
