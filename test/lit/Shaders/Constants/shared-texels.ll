; Samples at uniform coordinates are executed once, in the preamble:
; dst[i] = i + red(scale / 4, 1 / 4) + green(1, 0).
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE
; CODE:     shps
; CODE-DAG: {{ saml }}
; CODE-DAG: {{ isam }}
; CODE:     shpe
; CODE-NOT: {{ i?saml? }}
; CODE:     end

; CHECK:      dst[0] = 1
; CHECK-NEXT: dst[1] = 2

; In the preamble, a pixel has no neighbours from which its level of detail could be
; computed.
; RUN: sed 's/^;PIXEL //; /^define void @main() {$/,/^}/d; /^declare/d' %s > %t.pixel.ll
; RUN: %pixel %t.pixel.ll | FileCheck %s --check-prefix=PICTURE
; RUN: run-shader --head=%heads/pixel.ll --trace %S/../Stages/vertex.ll %t.pixel.ll | FileCheck %s --check-prefix=PIXEL
; PICTURE: RRGGGGG.
; PIXEL:     samgq
; PIXEL:     shpe
; PIXEL-NOT: {{ sam }}

;PIXEL define void @main () {
;PIXEL   %uv = call <2 x float> @coordinates()
;PIXEL   %u = extractelement <2 x float> %uv, i32 0
;PIXEL   %a = call <4 x float> @texel(<2 x float> <float 0.25, float 0.25>)
;PIXEL   %b = call <4 x float> @texel(<2 x float> <float 0.75, float 0.25>)
;PIXEL   %right = fcmp oge float %u, 0.5
;PIXEL   %result = select i1 %right, <4 x float> %b, <4 x float> %a
;PIXEL   call void @result(<4 x float> %result)
;PIXEL   ret void
;PIXEL }

define void @main() {
  %i = call i32 @item()
  %s = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %u = fmul float %s, 0.25
  %at0 = insertelement <2 x float> undef, float %u, i32 0
  %at = insertelement <2 x float> %at0, float 0.25, i32 1
  %a = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 0)
  %b = call <4 x float> @llvm.kgpu.isample.v4f32.i32.v2i32.i32(i32 32, i32 -1, i32 -1, i32 0, i32 0, <2 x i32> <i32 1, i32 0>, i32 0)
  %red = extractelement <4 x float> %a, i32 0
  %green = extractelement <4 x float> %b, i32 1
  %both = fadd float %red, %green
  %x = uitofp i32 %i to float
  %y = fadd float %x, %both
  call void @result(float %y)
  ret void
}
declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare <4 x float> @llvm.kgpu.isample.v4f32.i32.v2i32.i32(i32, i32, i32, i32, i32, <2 x i32>, i32)
