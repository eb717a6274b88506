; The lower half of the picture samples at coordinates that it has just written to an
; output. The sample is marked as hoistable, but the coordinates can't be read earlier.
; RUN: %pixel %s | FileCheck %s
; RUN: %pixel -O0 %s | FileCheck %s

; CHECK:      000000
; CHECK-NEXT: 000000
; CHECK-NEXT: BBWWBB..
; CHECK-NEXT: BBWW....
define void @main() {
entry:
  %uv = call <2 x float> @coordinates()
  %u = extractelement <2 x float> %uv, i32 0
  %v = extractelement <2 x float> %uv, i32 1
  call void @result(<4 x float> zeroinitializer)
  %lower = fcmp ogt float %v, 5.000000e-01
  br i1 %lower, label %inside, label %end
inside:
  call void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>* @color, float %u, i32 0, i32 1)
  %x = call float @llvm.kgpu.global.fget.reg.f32.p0v4f32(<4 x float>* @color, i32 0, i32 1)
  %at = insertelement <2 x float> %uv, float %x, i32 0
  %texel = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 0), !kngc.might.hoist !0
  call void @result(<4 x float> %texel)
  br label %end
end:
  ret void
}

declare void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>*, float, i32, i32)
declare float @llvm.kgpu.global.fget.reg.f32.p0v4f32(<4 x float>*, i32, i32)

!0 = !{}
