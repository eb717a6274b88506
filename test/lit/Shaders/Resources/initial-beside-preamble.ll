; The hardware finishes initial texture reads before the preamble runs, which has to
; preserve their registers. The colour is the sum of a texel and of one at uniform
; coordinates.
; RUN: %pixel %s > %t.plain
; RUN: %pixel --set=82=1 %s > %t.initial
; RUN: diff %t.plain %t.initial
; RUN: run-shader --chip=0x07020000 --set=82=1 --trace --head=%heads/pixel.ll %S/../Stages/vertex.ll %s | FileCheck %s
; CHECK:     samgq
; CHECK:     shpe
; CHECK-NOT: {{ sam }}

define void @main() {
  %uv = call <2 x float> @coordinates()
  %own = call <4 x float> @texel(<2 x float> %uv)
  %shared = call <4 x float> @texel(<2 x float> <float 0.75, float 0.25>)
  %result = fadd <4 x float> %own, %shared
  call void @result(<4 x float> %result)
  ret void
}
