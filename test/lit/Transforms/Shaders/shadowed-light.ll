; Instructions that only contribute to a product with a sample of a
; shadow map move to a branch, which is skipped if the sample is 0.
; That doesn't apply to other samples, and to products that may be NaN.
; RUN: kclc-opt -run=PartialDelinearization -min-branch-instructions=3 %s | FileCheck %s
; RUN: kclc-opt -run=PartialDelinearization -min-branch-instructions=4 %s | FileCheck %s --check-prefix=SHORT
; RUN: kclc-opt -run=PartialDelinearization -min-branch-instructions=3 -disable-partial-delinearization %s | FileCheck %s --check-prefix=SHORT
target triple = "kgpu"

; CHECK-LABEL: @lit(
; CHECK:       %kept = fadd
; CHECK:       %[[DARK:.*]] = fcmp oeq float %shadow, 0.0
; CHECK-NEXT:  br i1 %[[DARK]], label %zero_skip_dst, label %zero_skip
; CHECK:       zero_skip:
; CHECK-NEXT:  %a = fmul
; CHECK-NEXT:  %b = fadd
; CHECK-NEXT:  %c = fmul
; CHECK-NEXT:  %red = fmul nnan ninf float %c, %shadow
; CHECK-NEXT:  %[[GREEN:.*]] = fmul nnan ninf float %shadow, %b
; CHECK-NEXT:  br label %zero_skip_dst
; CHECK:       zero_skip_dst:
; CHECK-DAG:   %[[P:.*]] = phi float [ 0.000000e+00, %0 ], [ %[[GREEN]], %zero_skip ]
; CHECK-DAG:   phi float [ 0.000000e+00, %0 ], [ %red, %zero_skip ]
; CHECK:       fadd nnan ninf float %[[P]], %kept
; SHORT-NOT:   br
define float @lit(<2 x float> %uv, float %x, float %y) {
  %texel = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 2080, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %uv, i32 0)
  %shadow = extractelement <4 x float> %texel, i32 0
  %a = fmul float %x, %y
  %kept = fadd float %x, 3.0
  %b = fadd float %a, %x
  %c = fmul float %b, %a
  %red = fmul nnan ninf float %c, %shadow
  %green = call nnan ninf float @llvm.kgpu.mad.f32(float %shadow, float %b, float %kept)
  %sum = fadd float %red, %green
  ret float %sum
}

; Filtered shadows are weighted sums of samples.
; CHECK-LABEL: @filtered(
; CHECK:       %shadow = fadd
; CHECK:       %[[DARK:.*]] = fcmp oeq float %shadow, 0.0
; CHECK-NEXT:  br i1 %[[DARK]], label %zero_skip_dst, label %zero_skip
define float @filtered(<2 x float> %u, <2 x float> %v, float %x, float %y) {
  %s = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 2080, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %u, i32 0)
  %t = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 2080, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %v, i32 0)
  %s.x = extractelement <4 x float> %s, i32 0
  %t.x = extractelement <4 x float> %t, i32 0
  %s.part = fmul float %s.x, %x
  %t.part = fmul float %t.x, %y
  %shadow = fadd float %s.part, %t.part
  %a = fmul float %x, %y
  %b = fadd float %a, %x
  %c = fmul float %b, %a
  %light = fmul nnan ninf float %c, %shadow
  ret float %light
}

; CHECK-LABEL: @others(
; CHECK-NOT:   br
define float @others(<2 x float> %uv, float %x, float %y) {
  %colour = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %uv, i32 0)
  %r = extractelement <4 x float> %colour, i32 0
  %a = fmul float %x, %y
  %b = fadd float %a, %x
  %c = fmul float %b, %a
  %red = fmul nnan ninf float %c, %r
  %texel = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 2080, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %uv, i32 0)
  %shadow = extractelement <4 x float> %texel, i32 0
  %d = fmul float %y, %y
  %e = fadd float %d, %x
  %f = fmul float %e, %d
  %green = fmul float %f, %shadow
  %sum = fadd float %red, %green
  ret float %sum
}

declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare float @llvm.kgpu.mad.f32(float, float, float)
