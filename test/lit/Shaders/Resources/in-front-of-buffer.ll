; A blur with a uniform radius: scale is 3, and work-item i weights list[i - 3] to
; list[i] by 1 to 1000. Reads before the start of the list return 0, but must not make
; the reads of adjacent elements return 0, too.
; RUN: %compute %s | FileCheck %s
; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 1000
; CHECK-NEXT: dst[63] = 69870

define void @main() {
  %i = call i32 @item()
  %s = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %r0 = fptosi float %s to i32
  %r = and i32 %r0, 3
  %a = sub i32 %i, %r
  %b = add i32 %a, 1
  %c = add i32 %a, 2
  %d = add i32 %a, 3
  %x = call float @list(i32 %a)
  %y = call float @list(i32 %b)
  %z = call float @list(i32 %c)
  %w = call float @list(i32 %d)
  %y1 = fmul float %y, 10.0
  %z1 = fmul float %z, 100.0
  %w1 = fmul float %w, 1000.0
  %t = fadd float %x, %y1
  %u = fadd float %z1, %w1
  %v = fadd float %t, %u
  call void @result(float %v)
  ret void
}
define internal float @list(i32 %i) alwaysinline {
  %x = call <4 x float> @llvm.kgpu.isample.v4f32.v2i32.i32.i32(i32 20, i32 -1, i32 -1, <2 x i32> <i32 1, i32 0>, i32 0, i32 %i, i32 0)
  %x0 = extractelement <4 x float> %x, i32 0
  ret float %x0
}
declare <4 x float> @llvm.kgpu.isample.v4f32.v2i32.i32.i32(i32, i32, i32, <2 x i32>, i32, i32, i32)
