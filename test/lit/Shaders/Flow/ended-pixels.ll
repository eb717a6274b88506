; Pixels over a hole in the texture are terminated. Pixels over blue texels are demoted
; to helpers, which continue.
; RUN: %pixel %s | FileCheck %s
; No other pixel reads values of the helpers after that, so they may be terminated, too.
; RUN: %pixel --options=-end-unseen-pixels %s | FileCheck %s
; RUN: cat %heads/pixel.ll %s > %t.ll
; RUN: kclc-opt -end-unseen-pixels -run=LowerToKillpass %t.ll | FileCheck %s --check-prefix=END

; CHECK:      RRGGRRG.
; CHECK-NEXT: RRGGRR..
; CHECK-NEXT: xxxxxx..
; CHECK-NEXT: xxxx....

; END:      %[[GOES:.*]] = and i1 %unwanted, true
; END-NEXT: kill(i1 %[[GOES]])
; END:      helper:
; END-NEXT: ret void
define void @main() {
entry:
  %uv = call <2 x float> @coordinates()
  %texel = call <4 x float> @texel(<2 x float> %uv)
  %alpha = extractelement <4 x float> %texel, i32 3
  %hole = fcmp olt float %alpha, 5.000000e-01
  br i1 %hole, label %gone, label %there
gone:
  call void @llvm.kgpu.terminate.invocation()
  br label %there
there:
  %blue = extractelement <4 x float> %texel, i32 2
  %unwanted = fcmp ogt float %blue, 5.000000e-01
  br i1 %unwanted, label %helper, label %end
helper:
  call void @llvm.kgpu.demote.to.helper.invocation()
  br label %end
end:
  call void @result(<4 x float> %texel)
  ret void
}

declare void @llvm.kgpu.terminate.invocation()
declare void @llvm.kgpu.demote.to.helper.invocation()
