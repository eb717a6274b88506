; Constants that the shaders of a pipeline share, with shared[N] = N:
; dst[i] = i * shared[5] + shared[7].
; RUN: %compute %s | FileCheck %s
; Without optimisation, nothing else needs a preamble.
; RUN: %compute -O=0 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE
; CODE: stsc

; CHECK:      dst[0] = 7
; CHECK-NEXT: dst[1] = 12
; CHECK-NEXT: dst[63] = 322
; CHECK-NEXT: dst[64] = 327
; CHECK-NEXT: dst[127] = 642

define void @main() {
  %i = call i32 @item()
  %x = uitofp i32 %i to float
  %s = call <4 x float> @llvm.kgpu.fget.sc.reg.v4f32.p0i32(i32* @dst, i32 4, i32 4)
  %a = extractelement <4 x float> %s, i32 1
  %b = extractelement <4 x float> %s, i32 3
  %y = call float @llvm.kgpu.mad.f32(float %x, float %a, float %b)
  call void @result(float %y)
  ret void
}
declare <4 x float> @llvm.kgpu.fget.sc.reg.v4f32.p0i32(i32*, i32, i32)
declare float @llvm.kgpu.mad.f32(float, float, float)
