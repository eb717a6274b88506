; A function terminates the pixels over a hole. Its caller must not continue to execute
; them: their loop would be infinite.
; RUN: %pixel %s | FileCheck %s
; RUN: %pixel -O0 %s | FileCheck %s

; CHECK:      RRGGRRG.
; CHECK-NEXT: RRGGRR..
; CHECK-NEXT: BBxxBB..
; CHECK-NEXT: BBxx....
define internal float @check(float %alpha) noinline {
  %hole = fcmp olt float %alpha, 5.000000e-01
  br i1 %hole, label %gone, label %there
gone:
  call void @llvm.kgpu.terminate.invocation()
  br label %there
there:
  ret float %alpha
}

define void @main() {
entry:
  %uv = call <2 x float> @coordinates()
  %texel = call <4 x float> @texel(<2 x float> %uv)
  %alpha = extractelement <4 x float> %texel, i32 3
  br label %again
again:
  %a = call float @check(float %alpha)
  %opaque = fcmp oge float %a, 5.000000e-01
  br i1 %opaque, label %end, label %again
end:
  call void @result(<4 x float> %texel)
  ret void
}

declare void @llvm.kgpu.terminate.invocation()
