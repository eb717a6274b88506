; A load below the start of a buffer returns nothing. If the first of two adjacent elements may be
; there, they aren't merged.
; RUN: kclc-opt -run=ResourceVectorizer %s | FileCheck %s
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

; CHECK-LABEL: @below(
; CHECK-COUNT-2: call <1 x i32> @llvm.kgpu.load.uav
define <1 x i32> @below(i32 %i) {
  %before = add i32 %i, -1
  %a = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %before)
  %b = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i)
  %sum = add <1 x i32> %a, %b
  ret <1 x i32> %sum
}

; CHECK-LABEL: @around(
; CHECK-COUNT-2: call <1 x i32> @llvm.kgpu.load.uav
define <1 x i32> @around(i32 %i, i32 %radius) {
  %first = sub i32 %i, %radius
  %second = add i32 %first, 1
  %a = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %first)
  %b = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %second)
  %sum = add <1 x i32> %a, %b
  ret <1 x i32> %sum
}

; CHECK-LABEL: @constant(
; CHECK-COUNT-2: call <1 x i32> @llvm.kgpu.load.uav
define <1 x i32> @constant() {
  %a = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 -1)
  %b = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 0)
  %sum = add <1 x i32> %a, %b
  ret <1 x i32> %sum
}

; CHECK-LABEL: @behind(
; CHECK: call <2 x i32> @llvm.kgpu.load.uav
define <1 x i32> @behind(i32 %i) {
  %next = add i32 %i, 1
  %a = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i)
  %b = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %next)
  %sum = add <1 x i32> %a, %b
  ret <1 x i32> %sum
}

; Elements 1 and 2 of a row of four.
; CHECK-LABEL: @aligned(
; CHECK: call <2 x i32> @llvm.kgpu.load.uav
define <1 x i32> @aligned(i32 %i) {
  %row = or i32 %i, 3
  %second = add i32 %row, -2
  %third = add i32 %row, -1
  %a = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %second)
  %b = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %third)
  %sum = add <1 x i32> %a, %b
  ret <1 x i32> %sum
}

declare <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32, i32, i32, i32)
