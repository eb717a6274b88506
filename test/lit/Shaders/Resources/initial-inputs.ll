; A pixel shader that only copies its inputs needs no instructions: the hardware
; interpolates them while it starts the wave. The picture is the same.
; RUN: %pixel %s > %t.plain
; RUN: %pixel --set=78=1 %s > %t.initial
; RUN: diff %t.plain %t.initial
; RUN: %pixel --set=79=1 %s > %t.bypass
; RUN: diff %t.plain %t.bypass

; RUN: run-shader --chip=0x07020000 --set=78=1 --trace --head=%heads/pixel.ll %S/../Stages/vertex.ll %s | FileCheck %s
; CHECK:     position[2]
; CHECK-NOT: bary
; CHECK:     end

define void @main() {
  %uv = call <2 x float> @coordinates()
  %color = shufflevector <2 x float> %uv, <2 x float> undef, <4 x i32> <i32 0, i32 1, i32 0, i32 1>
  call void @result(<4 x float> %color)
  ret void
}
