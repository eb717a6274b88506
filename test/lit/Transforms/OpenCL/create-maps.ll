; With an option, a single call creates a complete vector: one option is for vector literals,
; another one for built-in functions that compute a result for each element.
; RUN: kclc-opt -run=kgpu-create-maps -no-create-map-vec-cons=0 %s | FileCheck %s --check-prefixes=CHECK,LITERAL
; RUN: kclc-opt -run=kgpu-create-maps -no-create-map-cl-builtins=0 %s | FileCheck %s --check-prefixes=CHECK,CALLS

; CHECK-LABEL: @literal(
; LITERAL-NEXT: [[V:%.*]] = call <3 x i32> @llvm.kgpu.icreate.map3.v3i32.i32(i32 %a, i32 7, i32 %b)
; LITERAL-NEXT: ret <3 x i32> [[V]]
; CALLS: insertelement
define <3 x i32> @literal(i32 %a, i32 %b) {
  %v0 = insertelement <3 x i32> <i32 0, i32 7, i32 9>, i32 %a, i32 0
  %v1 = insertelement <3 x i32> %v0, i32 7, i32 1
  %v2 = insertelement <3 x i32> %v1, i32 %b, i32 2
  ret <3 x i32> %v2
}

; CHECK-LABEL: @calls(
; LITERAL: insertelement
; CALLS: call <2 x float> @llvm.kgpu.fcreate.map2.v2f32.f32(float %x, float %y)
define <2 x float> @calls() {
  %x = call float @f()
  %v0 = insertelement <2 x float> undef, float %x, i32 0
  %y = call float @f()
  %v1 = insertelement <2 x float> %v0, float %y, i32 1
  ret <2 x float> %v1
}

; Not replaced: the incomplete vector has another use.
; CHECK-LABEL: @shared(
; CHECK-NEXT: insertelement
; CHECK-NEXT: insertelement
define <2 x float> @shared(float %a, float %b) {
  %v0 = insertelement <2 x float> undef, float %a, i32 0
  %v1 = insertelement <2 x float> %v0, float %b, i32 1
  %s = fadd <2 x float> %v0, %v1
  ret <2 x float> %s
}

declare float @f()
