; A function writes an output for the pixels over holes. The registers of outputs belong
; to the entry function, so the function is inlined into it.
; RUN: %pixel %s | FileCheck %s
; RUN: %pixel -O0 %s | FileCheck %s

; CHECK:      RRGGRRG.
; CHECK-NEXT: RRGGRR..
; CHECK-NEXT: BBCCBB..
; CHECK-NEXT: BBCC....
define internal void @cover(float %alpha) noinline {
  %hole = fcmp olt float %alpha, 5.000000e-01
  br i1 %hole, label %cyan, label %end
cyan:
  call void @result(<4 x float> <float 0.0, float 1.0, float 1.0, float 1.0>)
  br label %end
end:
  ret void
}

define void @main() {
  %uv = call <2 x float> @coordinates()
  %texel = call <4 x float> @texel(<2 x float> %uv)
  %alpha = extractelement <4 x float> %texel, i32 3
  call void @result(<4 x float> %texel)
  call void @cover(float %alpha)
  ret void
}
