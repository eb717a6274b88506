; The outputs are assigned to registers at the return that pixels reach, not at the
; unreachable default of the switch.
; RUN: run-shader --compile --chip=0x07020000 --options=-print-after=KGPUInstructionSelector --head=%heads/pixel.ll %s 2>&1 | FileCheck %s
; CHECK: FAKESTOREv4
; CHECK-NOT: FAKESTORE

define void @main() {
  %uv = call <2 x float> @coordinates()
  %u = extractelement <2 x float> %uv, i32 0
  %v = extractelement <2 x float> %uv, i32 1
  %x = fmul float %u, 1.6e+01
  %n = fptoui float %x to i32
  %k = and i32 %n, 1
  switch i32 %k, label %never [ i32 0, label %even
                                i32 1, label %odd ]
even:
  %t = call <4 x float> @texel(<2 x float> %uv)
  br label %end
odd:
  %s = fmul float %v, 5.000000e-01
  %o = insertelement <4 x float> <float 0.0, float 1.0, float 0.0, float 1.0>, float %s, i32 0
  br label %end
never:
  unreachable
end:
  %c = phi <4 x float> [ %t, %even ], [ %o, %odd ]
  %y = fmul <4 x float> %c, <float 0.5, float 0.25, float 0.5, float 1.0>
  call void @result(<4 x float> %y)
  ret void
}
