; If a shader copies the components of a sample to other registers, these are
; consecutive, and so are the values that may replace them: two instructions are enough
; for all eight moves and additions.
; RUN: %pixel %s | FileCheck %s
; RUN: run-shader --head=%heads/pixel.ll --trace %S/../Stages/vertex.ll %s | FileCheck %s --check-prefix=CODE
; RUN: run-shader --head=%heads/pixel.ll --trace --options=-disable-vectorize-sampler-copys %S/../Stages/vertex.ll %s | FileCheck %s --check-prefix=OFF

; CHECK:      RRGGRRG.
; CHECK-NEXT: RRGGRR..
; CHECK-NEXT: BBWWBB..

; CODE: {{ sam }}
; CODE: {{ br }}
; CODE: (rpt3)mov
; CODE: (rpt3)add.f
; OFF:     {{ sam }}
; OFF-NOT: (rpt3)

define void @main() {
  %uv = call <2 x float> @coordinates()
  %u = extractelement <2 x float> %uv, i32 0
  %a = call <4 x float> @texel(<2 x float> %uv)
  %right = fcmp oge float %u, 5.000000e-01
  br i1 %right, label %more, label %end
more:
  call void asm sideeffect "nop;", ""()
  %more.a = fmul <4 x float> %a, <float 2.0, float 3.0, float 4.0, float 5.0>
  br label %end
end:
  %b = phi <4 x float> [ %a, %0 ], [ %more.a, %more ]
  %c = fadd <4 x float> %a, %b
  call void @result(<4 x float> %c)
  ret void
}
