; With coordinates in half precision, the offsets have 16 bits, too, and so does the
; level after them. The first sample reads the second level of a texture, which is
; green. The other one starts at a red texel, and its offsets select the white one up
; and to the left.
; RUN: %compute %s | FileCheck %s
; CHECK:      dst[0] = 10111
; CHECK-NEXT: dst[1] = 10111

define void @main() {
  ; 0 in all work-items, which isn't known at compile time.
  %i = call i32 @item()
  %zero = and i32 %i, 128
  %level = or i32 %zero, 1065353216
  %left = sub i32 %zero, 1
  %x = fptrunc float 0.25 to half
  %uv0 = insertelement <2 x half> undef, half %x, i32 0
  %uv = insertelement <2 x half> %uv0, half %x, i32 1

  %o0 = insertelement <4 x i32> zeroinitializer, i32 %left, i32 0
  %o = insertelement <4 x i32> %o0, i32 %level, i32 3
  %green = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f16.v4i32(i32 545, i32 2, i32 4, <2 x i32> <i32 5, i32 5>, i32 2, <2 x half> %uv, <4 x i32> %o)
  %n0 = insertelement <2 x i32> undef, i32 %left, i32 0
  %n = insertelement <2 x i32> %n0, i32 %left, i32 1
  %white = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f16.v2i32(i32 544, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x half> %uv, <2 x i32> %n)
  %a = call float @digits(<4 x float> %green)
  %b = call float @digits(<4 x float> %white)
  %a1000 = fmul float %a, 1000.0
  %both = fadd float %a1000, %b
  call void @result(float %both)
  ret void
}

; Returns red + 10 * green + 100 * blue.
define internal float @digits(<4 x float> %texel) alwaysinline {
  %r = extractelement <4 x float> %texel, i32 0
  %g = extractelement <4 x float> %texel, i32 1
  %b = extractelement <4 x float> %texel, i32 2
  %g10 = fmul float %g, 10.0
  %b100 = fmul float %b, 100.0
  %rg = fadd float %r, %g10
  %rgb = fadd float %rg, %b100
  ret float %rgb
}

declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f16.v4i32(i32, i32, i32, <2 x i32>, i32, <2 x half>, <4 x i32>)
declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f16.v2i32(i32, i32, i32, <2 x i32>, i32, <2 x half>, <2 x i32>)
