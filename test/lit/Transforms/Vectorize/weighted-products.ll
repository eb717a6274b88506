; A product of two samples is a weighted sample in two ways, but may belong to one pair only. A sum
; of samples can be a weight, too.
; RUN: kclc-opt -run=weighted-samples %s | FileCheck %s
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>
declare <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
; CHECK-LABEL: @product(
; CHECK:     fsample16.packed
; CHECK:     ret half
define half @product(<2 x float> %u, <2 x float> %v, <2 x float> %w, <2 x float> %x) {
  %a4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %u, i32 0)
  %a = extractelement <4 x half> %a4, i32 0
  %b4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %v, i32 0)
  %b = extractelement <4 x half> %b4, i32 0
  %c4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %w, i32 0)
  %c = extractelement <4 x half> %c4, i32 0
  %d4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %x, i32 0)
  %d = extractelement <4 x half> %d4, i32 0
  %ab = fmul reassoc half %a, %b
  %s = fadd reassoc half %ab, %c
  %t = fadd reassoc half %s, %d
  ret half %t
}

; CHECK-LABEL: @products(
; CHECK:     ret half
define half @products(<2 x float> %u, <2 x float> %v, <2 x float> %w, <2 x float> %x, <2 x float> %y, <2 x float> %z) {
  %s0_4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %y, i32 0)
  %s0_ = extractelement <4 x half> %s0_4, i32 0
  %s1_4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %y, i32 0)
  %s1_ = extractelement <4 x half> %s1_4, i32 0
  %s2_4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %w, i32 0)
  %s2_ = extractelement <4 x half> %s2_4, i32 0
  %s3_4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> <float 0.25, float 0.5>, i32 0)
  %s3_ = extractelement <4 x half> %s3_4, i32 0
  %s4_4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %y, i32 0)
  %s4_ = extractelement <4 x half> %s4_4, i32 0
  %s5_4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %u, i32 0)
  %s5_ = extractelement <4 x half> %s5_4, i32 0
  %s6_4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %z, i32 0)
  %s6_ = extractelement <4 x half> %s6_4, i32 0
  %s7_4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> <float 0.25, float 0.5>, i32 0)
  %s7_ = extractelement <4 x half> %s7_4, i32 0
  %s8_4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> <float 0.75, float 0.5>, i32 0)
  %s8_ = extractelement <4 x half> %s8_4, i32 0
  %s11_4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %y, i32 0)
  %s11_ = extractelement <4 x half> %s11_4, i32 0
  %s12_4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> <float 0.75, float 0.5>, i32 0)
  %s12_ = extractelement <4 x half> %s12_4, i32 0
  %s13_4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> <float 0.75, float 0.5>, i32 0)
  %s13_ = extractelement <4 x half> %s13_4, i32 0
  %s16_4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %x, i32 0)
  %s16_ = extractelement <4 x half> %s16_4, i32 0
  %s17_4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> <float 0.25, float 0.5>, i32 0)
  %s17_ = extractelement <4 x half> %s17_4, i32 0
  %s19_4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> <float 0.75, float 0.5>, i32 0)
  %s19_ = extractelement <4 x half> %s19_4, i32 0
  %s20_4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %u, i32 0)
  %s20_ = extractelement <4 x half> %s20_4, i32 0
  %m0 = fmul reassoc half %s3_, %s4_
  %m1 = fmul reassoc half %s7_, %s8_
  %m2 = fmul reassoc half %s0_, %s1_
  %m4 = fmul reassoc half %s11_, %s12_
  %m5 = fmul reassoc half %s5_, %s6_
  %m6 = fmul reassoc half %s16_, %s17_
  %m7 = fmul reassoc half %s19_, %s20_
  %t0 = fadd reassoc half %m0, %m1
  %t1 = fadd reassoc half %t0, %m2
  %t2 = fadd reassoc half %t1, %s13_
  %t3 = fadd reassoc half %t2, %m4
  %t4 = fadd reassoc half %t3, %m5
  %t5 = fadd reassoc half %t4, %m6
  %t6 = fadd reassoc half %t5, %m7
  %t7 = fadd reassoc half %t6, %s2_
  ret half %t7
}

; CHECK-LABEL: @weight(
; CHECK:     fsample16.packed
; CHECK:     ret half
define half @weight(<2 x float> %u, <2 x float> %v, <2 x float> %w, <2 x float> %x) {
  %a4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %u, i32 0)
  %a = extractelement <4 x half> %a4, i32 0
  %b4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %v, i32 0)
  %b = extractelement <4 x half> %b4, i32 0
  %c4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %w, i32 0)
  %c = extractelement <4 x half> %c4, i32 0
  %sum = fadd reassoc half %a, %b
  %d4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %x, i32 0)
  %d = extractelement <4 x half> %d4, i32 0
  %weighted = fmul reassoc half %c, %sum
  %r = fadd reassoc half %weighted, %d
  ret half %r
}

; The sum of the second components is unused, and in another block.
; CHECK-LABEL: @unused(
; CHECK:     fsample16.packed
; CHECK-NOT: fsample
; CHECK:     ret half
define half @unused(<2 x float> %u, <2 x float> %v) {
  %a4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %u, i32 0)
  %a0 = extractelement <4 x half> %a4, i32 0
  %a1 = extractelement <4 x half> %a4, i32 1
  %b4 = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %v, i32 0)
  %b0 = extractelement <4 x half> %b4, i32 0
  %b1 = extractelement <4 x half> %b4, i32 1
  br label %end
end:
  %s0 = fadd reassoc half %a0, %b0
  %s1 = fadd reassoc half %a1, %b1
  ret half %s0
}
