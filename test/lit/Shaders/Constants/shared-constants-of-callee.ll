; A called function reads constants that the shaders of a pipeline share. Only the
; preamble of the main function can copy them. shared[N] = N: dst[i] = i + 5 + 7.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O=0 %s | FileCheck %s

; CHECK:      dst[0] = 12
; CHECK-NEXT: dst[1] = 13

define internal float @more(float %x) noinline {
  %s = call <4 x float> @llvm.kgpu.fget.sc.reg.v4f32.p0i32(i32* @dst, i32 4, i32 4)
  %a = extractelement <4 x float> %s, i32 1
  %b = extractelement <4 x float> %s, i32 3
  %y = fadd float %x, %a
  %z = fadd float %y, %b
  ret float %z
}

define void @main() {
  %i = call i32 @item()
  %x = uitofp i32 %i to float
  %y = call float @more(float %x)
  call void @result(float %y)
  ret void
}
declare <4 x float> @llvm.kgpu.fget.sc.reg.v4f32.p0i32(i32*, i32, i32)
