; Chips of this generation lose an alias between a write to the address register and its
; use.
; RUN: run-shader --chip=0x07020000 --set=44=1 --trace --head=%heads/pixel.ll %S/../Stages/vertex.ll %s | FileCheck %s
; CHECK: bary.f
; CHECK-NOT: alias
; CHECK: a0.x:=
; CHECK-NOT: alias
; CHECK: sam
; CHECK: RRGGRRR.

@columns = internal addrspace(2) constant [8 x float] [float 0.0, float 0.125, float 0.25, float 0.375, float 0.5, float 0.625, float 0.75, float 0.875]

define void @main() {
  %uv = call <2 x float> @coordinates()
  %u = extractelement <2 x float> %uv, i32 0
  %eighths = fmul float %u, 8.0
  %i = fptosi float %eighths to i32
  %place = getelementptr [8 x float], [8 x float] addrspace(2)* @columns, i32 0, i32 %i
  %column = load float, float addrspace(2)* %place
  %first = insertelement <2 x float> undef, float %column, i32 0
  %row = insertelement <2 x float> %first, float 1.250000e-01, i32 1
  %t = call <4 x float> @texel(<2 x float> %row)
  call void @result(<4 x float> %t)
  ret void
}
