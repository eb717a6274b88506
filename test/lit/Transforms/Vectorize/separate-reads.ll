; Reads of a buffer that aren't merged, for the reason in the function's name.
; RUN: kclc-opt -run=buffer-read-vectorizer %s | FileCheck %s
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

; CHECK-LABEL: @asks_whether_it_is_there(
; CHECK-COUNT-2: call <1 x float>
define float @asks_whether_it_is_there(i32 %i) {
  %next = add nuw nsw i32 %i, 1
  %a.1 = call <1 x float> @llvm.kgpu.isample.v1f32.v2i32.i32.i32(i32 4116, i32 -1, i32 -1, <2 x i32> <i32 1, i32 0>, i32 0, i32 %i, i32 0)
  %a = extractelement <1 x float> %a.1, i32 0
  %b.1 = call <1 x float> @llvm.kgpu.isample.v1f32.v2i32.i32.i32(i32 4116, i32 -1, i32 -1, <2 x i32> <i32 1, i32 0>, i32 0, i32 %next, i32 0)
  %b = extractelement <1 x float> %b.1, i32 0
  %sum = fadd float %a, %b
  ret float %sum
}

; CHECK-LABEL: @far_apart(
; CHECK-COUNT-2: call <1 x float>
define float @far_apart(i32 %i) {
  %there = add i32 %i, 4
  %a.1 = call <1 x float> @llvm.kgpu.isample.v1f32.v2i32.i32.i32(i32 20, i32 -1, i32 -1, <2 x i32> <i32 1, i32 0>, i32 0, i32 %i, i32 0)
  %a = extractelement <1 x float> %a.1, i32 0
  %b.1 = call <1 x float> @llvm.kgpu.isample.v1f32.v2i32.i32.i32(i32 20, i32 -1, i32 -1, <2 x i32> <i32 1, i32 0>, i32 0, i32 %there, i32 0)
  %b = extractelement <1 x float> %b.1, i32 0
  %sum = fadd float %a, %b
  ret float %sum
}

; CHECK-LABEL: @other_buffer(
; CHECK-COUNT-2: call <1 x float>
define float @other_buffer(i32 %i) {
  %next = add i32 %i, 1
  %a.1 = call <1 x float> @llvm.kgpu.isample.v1f32.v2i32.i32.i32(i32 20, i32 -1, i32 -1, <2 x i32> <i32 1, i32 0>, i32 0, i32 %i, i32 0)
  %a = extractelement <1 x float> %a.1, i32 0
  %b.1 = call <1 x float> @llvm.kgpu.isample.v1f32.v2i32.i32.i32(i32 20, i32 -1, i32 -1, <2 x i32> <i32 2, i32 0>, i32 0, i32 %next, i32 0)
  %b = extractelement <1 x float> %b.1, i32 0
  %sum = fadd float %a, %b
  ret float %sum
}

; A wider read would begin below the buffer, and return nothing.
; CHECK-LABEL: @in_front_of_the_buffer(
; CHECK-COUNT-2: call <1 x float>
define float @in_front_of_the_buffer(i32 %i) {
  %before = add i32 %i, -1
  %a.1 = call <1 x float> @llvm.kgpu.isample.v1f32.v2i32.i32.i32(i32 20, i32 -1, i32 -1, <2 x i32> <i32 1, i32 0>, i32 0, i32 %i, i32 0)
  %a = extractelement <1 x float> %a.1, i32 0
  %b.1 = call <1 x float> @llvm.kgpu.isample.v1f32.v2i32.i32.i32(i32 20, i32 -1, i32 -1, <2 x i32> <i32 1, i32 0>, i32 0, i32 %before, i32 0)
  %b = extractelement <1 x float> %b.1, i32 0
  %sum = fadd float %a, %b
  ret float %sum
}

; CHECK-LABEL: @either_way(
; CHECK-COUNT-2: call <1 x float>
define float @either_way(i32 %i, i1 %first) {
  br i1 %first, label %a, label %b
a:
  %x.1 = call <1 x float> @llvm.kgpu.isample.v1f32.v2i32.i32.i32(i32 20, i32 -1, i32 -1, <2 x i32> <i32 1, i32 0>, i32 0, i32 %i, i32 0)
  %x = extractelement <1 x float> %x.1, i32 0
  br label %end
b:
  %next = add i32 %i, 1
  %y.1 = call <1 x float> @llvm.kgpu.isample.v1f32.v2i32.i32.i32(i32 20, i32 -1, i32 -1, <2 x i32> <i32 1, i32 0>, i32 0, i32 %next, i32 0)
  %y = extractelement <1 x float> %y.1, i32 0
  br label %end
end:
  %result = phi float [ %x, %a ], [ %y, %b ]
  ret float %result
}

declare <1 x float> @llvm.kgpu.isample.v1f32.v2i32.i32.i32(i32, i32, i32, <2 x i32>, i32, i32, i32)
