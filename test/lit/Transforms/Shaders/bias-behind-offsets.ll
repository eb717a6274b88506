; A sample whose gradients are hoisted above a branch keeps its offsets. The last element after the
; offsets is a bias of 1.0, which doubles the gradients.
; RUN: kclc-opt -run=kgpu-quad-operations %s | FileCheck %s
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>

; CHECK: call float @llvm.exp2.f32(float 1.000000e+00)
; CHECK: br i1
; CHECK: @llvm.kgpu.fsample.v4f32.v8f32.v3i32({{.*}}, <3 x i32> <i32 1, i32 2, i32 3>)
define <4 x float> @main(float %u) {
  %uv = insertelement <2 x float> zeroinitializer, float %u, i32 0
  %odd = fcmp ogt float %u, 0.5
  br i1 %odd, label %textured, label %end
textured:
  %texel = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v4i32(i32 544, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 1, <2 x float> %uv, <4 x i32> <i32 1, i32 2, i32 3, i32 1065353216>), !kngc.might.hoist !0
  br label %end
end:
  %r = phi <4 x float> [ zeroinitializer, %0 ], [ %texel, %textured ]
  ret <4 x float> %r
}

declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v4i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, <4 x i32>)

!0 = !{}
