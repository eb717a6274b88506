; Pixels over a hole in the texture end; those over blue texels are discarded, but
; go on.
; RUN: %pixel %s | FileCheck %s

; CHECK:      RRGGRRG.
; CHECK-NEXT: RRGGRR..
; CHECK-NEXT: xxxxxx..
; CHECK-NEXT: xxxx....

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
