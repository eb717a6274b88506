; A literal among the coordinates of a sample is an alias, and needs no register.
; RUN: run-shader --chip=0x44021400 --set=44=1 --trace --head=%heads/pixel.ll %S/../Stages/vertex.ll %s | FileCheck %s
; CHECK: alias
; CHECK: sam
; CHECK: RRGGRRG.

define void @main() {
  %uv = call <2 x float> @coordinates()
  %row = insertelement <2 x float> %uv, float 1.250000e-01, i32 1
  %t = call <4 x float> @texel(<2 x float> %row)
  call void @result(<4 x float> %t)
  ret void
}
