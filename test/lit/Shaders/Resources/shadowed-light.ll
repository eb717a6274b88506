; A branch skips the computation of light that is multiplied by a sample of a shadow map, in
; lanes where that is 0: those with numbers above texel 7. dst[i] = 5 + i + light * shadow.
; RUN: %compute --options=-min-branch-instructions=3 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --options=-min-branch-instructions=3 --assembly %s | FileCheck %s --check-prefix=CODE

; CHECK:      dst[0] = 5
; CHECK-NEXT: dst[1] = 10
; CHECK-NEXT: dst[63] = 68
; CHECK-NEXT: dst[64] = 69
; CHECK-NEXT: dst[127] = 132

; CODE: sam
; CODE: br

define void @main() {
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %at = insertelement <3 x float> <float 8.750000e-01, float 3.750000e-01, float undef>, float %x, i32 2
  %texel = call <4 x float> @llvm.kgpu.fsample.v4f32.v3f32.i32(i32 2080, i32 -1, i32 -1, <2 x i32> <i32 31, i32 0>, i32 2, <3 x float> %at, i32 0)
  %shadow = extractelement <4 x float> %texel, i32 0
  %other = xor i32 %i, 2
  %y = call float @source(i32 %other)
  %product = fmul float %x, %y
  %light = fadd float %product, %x
  %ambient = fadd float %x, 5.000000e+00
  %color = call nnan ninf float @llvm.kgpu.mad.f32(float %light, float %shadow, float %ambient)
  call void @result(float %color)
  ret void
}

declare <4 x float> @llvm.kgpu.fsample.v4f32.v3f32.i32(i32, i32, i32, <2 x i32>, i32, <3 x float>, i32)
declare float @llvm.kgpu.mad.f32(float, float, float)
