; Some chips fail if a shader consists of nothing but an initial texture read, so a nop
; is added.
; RUN: run-shader --chip=0x07010000 --set=82=1 --trace --head=%heads/pixel.ll %S/vertex.ll %s | FileCheck %s
; CHECK:      0x0000 nop
; CHECK-NEXT: 0x0008 end

define void @main() {
  %uv = call <2 x float> @coordinates()
  %texel = call <4 x float> @texel(<2 x float> %uv)
  call void @result(<4 x float> %texel)
  ret void
}
