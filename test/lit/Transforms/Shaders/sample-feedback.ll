; A sample that requests feedback becomes eight samples, each of which returns an address and the
; bits to set there. The last field of their attribute words is the number of the step.
; RUN: kclc-opt -run=kgpu-sample-feedback %s | FileCheck %s
; RUN: run-shader --assembly -O=0 %s | FileCheck %s --check-prefix=WHOLE
; RUN: run-shader --assembly -O=2 %s | FileCheck %s --check-prefix=WHOLE
; RUN: kclc-llc -verify-machineinstrs %s | FileCheck %s --check-prefix=CODE
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

; 32 + 2^23 + 2^24, and 7 * 2^25 more
; CHECK:      [[S:%.*]] = call <4 x i32> @llvm.kgpu.fsample.v4i32.v2f32.i32(i32 25165856,
; CHECK:      br i1
; CHECK:      atomicrmw or i32 addrspace(1)* {{%.*}}, i32 {{%.*}} monotonic, align 4
; CHECK:      atomicrmw or i32 addrspace(1)* {{%.*}}, i32 {{%.*}} monotonic, align 4
; CHECK:      call <4 x i32> @llvm.kgpu.fsample.v4i32.v2f32.i32(i32 260046880,
; CHECK-NOT:  call <4 x i32> @llvm.kgpu.fsample
; CHECK:      ret void

; The colour is unused, but the sample has to remain for its feedback.
; WHOLE-COUNT-16: atomic.or
define void @main() {
  %t = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 8388640, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> <float 0.5, float 0.25>, i32 0)
  ret void
}

; Instruction selection encodes the number of the step in the field for repetitions.
; CODE-LABEL: name: step
; CODE:       SAM{{.*}}, 537530383
define <4 x i32> @step(<2 x float> %uv) {
  %t = call <4 x i32> @llvm.kgpu.fsample.v4i32.v2f32.i32(i32 192938016, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> %uv, i32 0)
  ret <4 x i32> %t
}

; The instruction always returns four words.
; CODE-LABEL: name: bits
; CODE:       SAM{{.*}}, 537530383
define i32 @bits(<2 x float> %uv) {
  %s = call <4 x i32> @llvm.kgpu.fsample.v4i32.v2f32.i32(i32 192938016, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> %uv, i32 0)
  %x = extractelement <4 x i32> %s, i32 2
  ret i32 %x
}

declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare <4 x i32> @llvm.kgpu.fsample.v4i32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
