; The known range of a row limits the part of a constant buffer that its load may access.
; RUN: kclc-opt -run=CBRangeAnalyzer %s | FileCheck %s
target triple = "kgpu"

; CHECK: call {{.*}} @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 %near, i32 0, i32 64)
; A negative row is a large unsigned integer.
; CHECK: call {{.*}} @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 %far, i32 0, i32 256)
define <4 x float> @f(i32 %x) {
  %near = and i32 %x, 3
  %a = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 %near, i32 0, i32 256)
  %far = sub i32 %near, 1
  %b = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 %far, i32 0, i32 256)
  %sum = fadd <4 x float> %a, %b
  ret <4 x float> %sum
}
declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
