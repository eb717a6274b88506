; A kill that doesn't depend on the branch before it is hoisted above the branch.
; RUN: run-shader --chip=0x44021400 --trace --head=%heads/pixel.ll %S/../Stages/vertex.ll %s | FileCheck %s
; CHECK: kill
; CHECK: br

define void @main() {
  %uv = call <2 x float> @coordinates()
  %u = extractelement <2 x float> %uv, i32 0
  %v = extractelement <2 x float> %uv, i32 1
  %side = fcmp olt float %v, 5.000000e-01
  br i1 %side, label %texel, label %end

texel:
  %t = call <4 x float> @texel(<2 x float> %uv)
  br label %end

end:
  %color = phi <4 x float> [ %t, %texel ], [ <float 1.0, float 1.0, float 1.0, float 1.0>, %0 ]
  %hole = fcmp olt float %u, 2.500000e-01
  call void @llvm.kgpu.kill(i1 %hole)
  call void @result(<4 x float> %color)
  ret void
}
