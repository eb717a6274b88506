; Samples at uniform coordinates read the first level, with the offsets of the sample:
; one column to the right for the first of them. The second one also has a bias, which
; selects no other level, since the derivatives of uniform coordinates are 0.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE

; dst[i] = i + green(0.25 + 0.5, 0.25) + 10 * red.
; CHECK:      dst[0] = 11
; CHECK-NEXT: dst[1] = 12

; CODE:     shps
; CODE-COUNT-2: {{ saml }}
; CODE:     shpe
; CODE-NOT: {{ saml? }}
; CODE:     end

define void @main() {
  %i = call i32 @item()
  %x = uitofp i32 %i to float
  ; 1, which isn't known at compile time.
  %s = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %three = fptoui float %s to i32
  %one = lshr i32 %three, 1
  %o0 = insertelement <2 x i32> undef, i32 %one, i32 0
  %o = insertelement <2 x i32> %o0, i32 0, i32 1
  %a = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v2i32(i32 544, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> <float 0.25, float 0.25>, <2 x i32> %o)
  ; The texture has several levels, of which the first one is red.
  %b = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v4i32(i32 545, i32 2, i32 4, <2 x i32> <i32 5, i32 5>, i32 1, <2 x float> <float 0.25, float 0.25>, <4 x i32> <i32 1, i32 0, i32 0, i32 1065353216>)
  %green = extractelement <4 x float> %a, i32 1
  %red = extractelement <4 x float> %b, i32 0
  %red10 = fmul float %red, 10.0
  %both = fadd float %green, %red10
  %y = fadd float %x, %both
  call void @result(float %y)
  ret void
}

declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v2i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, <2 x i32>)
declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v4i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, <4 x i32>)
