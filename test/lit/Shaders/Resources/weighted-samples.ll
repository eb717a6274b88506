; Half-precision samples of one texture in a weighted sum are merged in pairs: the first
; two, and the two with an explicit level of detail. The third one remains, since it
; can't be merged with these. The weights are in multiplications or in a mad. The
; picture is the same.
; RUN: %pixel %s > %t.single
; RUN: %pixel --set=42=1 %s > %t.pairs
; RUN: diff %t.single %t.pairs
; RUN: FileCheck %s < %t.pairs

; CHECK:      RYGYRYG.
; CHECK-NEXT: RYGYRY..

; RUN: run-shader --set=42=1 --trace --head=%heads/pixel.ll %S/../Stages/vertex.ll %s | FileCheck %s --check-prefix=CODE
; CODE-COUNT-2: sampair
; CODE-NOT: sampair
; CODE: end

define void @main() {
  %uv = call <2 x float> @coordinates()
  %b.at = fadd <2 x float> %uv, <float 0.25, float 0.0>
  %c.at = fadd <2 x float> %uv, <float 0.5, float 0.5>
  %a = call <4 x half> @half(<2 x float> %uv)
  %b = call <4 x half> @half(<2 x float> %b.at)
  %c = call <4 x half> @half(<2 x float> %c.at)
  %d = call <4 x half> @level(<2 x float> %uv)
  %e = call <4 x half> @level(<2 x float> %b.at)
  %a1 = fmul <4 x half> %a, <half 0xH3100, half 0xH3100, half 0xH3100, half 0xH3100>
  %ab = call reassoc <4 x half> @llvm.kgpu.mad.v4f16(<4 x half> <half 0xH3300, half 0xH3300, half 0xH3300, half 0xH3300>, <4 x half> %b, <4 x half> %a1)
  %c1 = fmul <4 x half> %c, <half 0xH3500, half 0xH3500, half 0xH3500, half 0xH3500>
  %abc = fadd reassoc <4 x half> %ab, %c1
  %d1 = fmul <4 x half> %d, <half 0xH3700, half 0xH3700, half 0xH3700, half 0xH3700>
  %abcd = fadd reassoc <4 x half> %d1, %abc
  %all = fadd reassoc <4 x half> %abcd, %e
  %wide = fpext <4 x half> %all to <4 x float>
  call void @result(<4 x float> %wide)
  ret void
}

define internal <4 x half> @half(<2 x float> %uv) alwaysinline {
  %t = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> %uv, i32 0)
  ret <4 x half> %t
}

; 2: a level of detail, as the bits of a float, in the last operand.
define internal <4 x half> @level(<2 x float> %uv) alwaysinline {
  %t = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %uv, i32 0)
  ret <4 x half> %t
}

declare <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare <4 x half> @llvm.kgpu.mad.v4f16(<4 x half>, <4 x half>, <4 x half>)
