; The oldest chips kill discarded pixels at the return. Until then, functions without
; side effects may be called for them, too, and needn't be inlined. Inlining all of
; these calls would take forever, since there are 2^24 paths to @f0.
; RUN: run-shader --chip=0x06010000 --head=%heads/pixel.ll %S/../Stages/vertex.ll %s | FileCheck %s
; CHECK:      RRYYRRY.
; CHECK-NEXT: RRYYRR..
; CHECK-NEXT: MMxxMM..

define internal float @f0(float %x) { %y = fmul float %x, %x %z = fadd float %y, 0.5 ret float %z }
define internal float @f1(float %x) { %a = call float @f0(float %x) %b = call float @f0(float %a) ret float %b }
define internal float @f2(float %x) { %a = call float @f1(float %x) %b = call float @f1(float %a) ret float %b }
define internal float @f3(float %x) { %a = call float @f2(float %x) %b = call float @f2(float %a) ret float %b }
define internal float @f4(float %x) { %a = call float @f3(float %x) %b = call float @f3(float %a) ret float %b }
define internal float @f5(float %x) { %a = call float @f4(float %x) %b = call float @f4(float %a) ret float %b }
define internal float @f6(float %x) { %a = call float @f5(float %x) %b = call float @f5(float %a) ret float %b }
define internal float @f7(float %x) { %a = call float @f6(float %x) %b = call float @f6(float %a) ret float %b }
define internal float @f8(float %x) { %a = call float @f7(float %x) %b = call float @f7(float %a) ret float %b }
define internal float @f9(float %x) { %a = call float @f8(float %x) %b = call float @f8(float %a) ret float %b }
define internal float @f10(float %x) { %a = call float @f9(float %x) %b = call float @f9(float %a) ret float %b }
define internal float @f11(float %x) { %a = call float @f10(float %x) %b = call float @f10(float %a) ret float %b }
define internal float @f12(float %x) { %a = call float @f11(float %x) %b = call float @f11(float %a) ret float %b }
define internal float @f13(float %x) { %a = call float @f12(float %x) %b = call float @f12(float %a) ret float %b }
define internal float @f14(float %x) { %a = call float @f13(float %x) %b = call float @f13(float %a) ret float %b }
define internal float @f15(float %x) { %a = call float @f14(float %x) %b = call float @f14(float %a) ret float %b }
define internal float @f16(float %x) { %a = call float @f15(float %x) %b = call float @f15(float %a) ret float %b }
define internal float @f17(float %x) { %a = call float @f16(float %x) %b = call float @f16(float %a) ret float %b }
define internal float @f18(float %x) { %a = call float @f17(float %x) %b = call float @f17(float %a) ret float %b }
define internal float @f19(float %x) { %a = call float @f18(float %x) %b = call float @f18(float %a) ret float %b }
define internal float @f20(float %x) { %a = call float @f19(float %x) %b = call float @f19(float %a) ret float %b }
define internal float @f21(float %x) { %a = call float @f20(float %x) %b = call float @f20(float %a) ret float %b }
define internal float @f22(float %x) { %a = call float @f21(float %x) %b = call float @f21(float %a) ret float %b }
define internal float @f23(float %x) { %a = call float @f22(float %x) %b = call float @f22(float %a) ret float %b }
define internal float @f24(float %x) { %a = call float @f23(float %x) %b = call float @f23(float %a) ret float %b }

define void @main() {
entry:
  %uv = call <2 x float> @coordinates()
  %u = extractelement <2 x float> %uv, i32 0
  %texel = call <4 x float> @texel(<2 x float> %uv)
  %alpha = extractelement <4 x float> %texel, i32 3
  %hole = fcmp olt float %alpha, 5.000000e-01
  call void @llvm.kgpu.kill(i1 %hole)
  %outside = fcmp ogt float %u, 1.000000e+02
  br i1 %outside, label %never, label %always
never:
  %many = call float @f24(float %u)
  br label %end
always:
  %few = call float @f2(float %u)
  br label %end
end:
  %x = phi float [ %many, %never ], [ %few, %always ]
  %colour = insertelement <4 x float> %texel, float %x, i32 0
  call void @result(<4 x float> %colour)
  ret void
}
