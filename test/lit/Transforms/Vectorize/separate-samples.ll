; Weighted samples that aren't merged, for the reason in the function's name.
; RUN: kclc-opt -run=weighted-samples %s | FileCheck %s
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>

; CHECK-NOT: fsample16.packed

define half @keeps_its_order(<2 x float> %u, <2 x float> %v, i32* %p) {
  %a4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %u, i32 0)
  %a = extractelement <4 x half> %a4, i32 0
  %b4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %v, i32 0)
  %b = extractelement <4 x half> %b4, i32 0
  %sum = fadd half %a, %b
  ret half %sum
}

define half @half_level(<2 x float> %u, <2 x float> %v, i32* %p) {
  %a4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i16(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %u, i16 15360)
  %a = extractelement <4 x half> %a4, i32 0
  %b4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i16(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %v, i16 15360)
  %b = extractelement <4 x half> %b4, i32 0
  %sum = fadd reassoc half %a, %b
  ret half %sum
}

define half @other_level(<2 x float> %u, <2 x float> %v, i32* %p) {
  %a4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %u, i32 0)
  %a = extractelement <4 x half> %a4, i32 0
  %b4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %v, i32 1065353216)
  %b = extractelement <4 x half> %b4, i32 0
  %sum = fadd reassoc half %a, %b
  ret half %sum
}

define half @write_in_between(<2 x float> %u, <2 x float> %v, i32* %p) {
  %a4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %u, i32 0)
  %a = extractelement <4 x half> %a4, i32 0
  store volatile i32 0, i32* %p
  %b4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %v, i32 0)
  %b = extractelement <4 x half> %b4, i32 0
  %sum = fadd reassoc half %a, %b
  ret half %sum
}

; CHECK-LABEL: @nothing(
; CHECK: fsample16.packed
define half @nothing(<2 x float> %u, <2 x float> %v, i32* %p) {
  %a4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %u, i32 0)
  %a = extractelement <4 x half> %a4, i32 0
  %b4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %v, i32 0)
  %b = extractelement <4 x half> %b4, i32 0
  %sum = fadd reassoc half %a, %b
  ret half %sum
}

declare <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i16(i32, i32, i32, <2 x i32>, i32, <2 x float>, i16)
