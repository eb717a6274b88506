; A matrix of 16 by 16 has four elements in each of 64 lanes.
; Work-groups of four waves load matrices to local memory together.
; Smaller ones don't, nor do shaders that use local memory themselves.
; RUN: kclc-opt -run=UnifiedExpansion,instcombine --chip=0x44021400 %s | FileCheck %s --check-prefixes=CHECK,SHARED
; RUN: sed "s/i32 256, i32 1/i32 128, i32 1/" %s | kclc-opt -run=UnifiedExpansion,instcombine --chip=0x44021400 | FileCheck %s --check-prefixes=CHECK,ALONE
; RUN: not kclc-opt -run=UnifiedExpansion --chip=0x07020000 %s 2>&1 | FileCheck %s --check-prefix=OTHER
; RUN: sed "s/i32 16, i32 16, <8 x half> %%b/i32 2147483647, i32 16, <8 x half> %%b/" %s > %t.ll
; RUN: not kclc-opt -run=UnifiedExpansion --chip=0x44021400 %t.ll 2>&1 | FileCheck %s --check-prefix=OTHER
; OTHER: The GPU cannot multiply such matrices
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

; CHECK-LABEL: @product(
; SHARED:     call void @mm_init(i32 0, i32 1)
; ALONE:      call void @mm_init(i32 1, i32 0)
; CHECK:      store <4 x float>
; SHARED:     [[B:%.*]] = call i32 @mm_load_b_local_offset_float16{{.*}}(i32 7, i32 0)
; SHARED:     call void @mm_mad_float16_float16_{{(no)?}}pkmad_nospml_{{(no)?}}pr(<4 x float>* {{.*}}, <2 x i32> {{.*}}, <2 x i32> {{.*}}, i32 [[B]], i32 7)
; ALONE:      call void @mm_mad_float16_float16_{{(no)?}}pkmad_spml_{{(no)?}}pr(
; CHECK:      load <4 x float>
define <4 x float> @product(<8 x half> %a, <8 x half> %b, <4 x float> %c) {
  call void @llvm.opencl.reqd.work.group.size(i32 256, i32 1, i32 1)
  %x = call <8 x half> @llvm.kgpu.coopmat.layout.annotate.v8f16(i64 0, i32 16, i32 16, <8 x half> %a)
  %y = call <8 x half> @llvm.kgpu.coopmat.layout.annotate.v8f16(i64 0, i32 16, i32 16, <8 x half> %b)
  %z = call <4 x float> @llvm.kgpu.coopmat.layout.annotate.v4f32(i64 4, i32 16, i32 16, <4 x float> %c)
  %p = call <4 x float> @llvm.kgpu.coopmat.muladd.v4f32.v8f16.v8f16.v4f32(i64 0, <8 x half> %x, <8 x half> %y, <4 x float> %z, i32 7)
  %r = call <4 x float> @llvm.kgpu.coopmat.layout.annotate.v4f32(i64 4, i32 16, i32 16, <4 x float> %p)
  ret <4 x float> %r
}

; Packed bytes are passed as words, and 16-bit accumulators are extended to 32 bits.
; CHECK-LABEL: @bytes(
; CHECK:      sext <4 x i16> %c to <4 x i32>
; CHECK:      call void @mm_mad_sint8_uint8_{{.*}}(<4 x float>* {{.*}}, <1 x i32> {{.*}}, <1 x i32> {{.*}}, i32 {{.*}}, i32 7, i32 1)
; CHECK:      trunc <4 x i32> {{.*}} to <4 x i16>
define <4 x i16> @bytes(<4 x i8> %a, <4 x i8> %b, <4 x i16> %c) {
  %x = call <4 x i8> @llvm.kgpu.coopmat.layout.annotate.v4i8(i64 12, i32 16, i32 16, <4 x i8> %a)
  %y = call <4 x i8> @llvm.kgpu.coopmat.layout.annotate.v4i8(i64 28, i32 16, i32 16, <4 x i8> %b)
  %z = call <4 x i16> @llvm.kgpu.coopmat.layout.annotate.v4i16(i64 12, i32 16, i32 16, <4 x i16> %c)
  %p = call <4 x i16> @llvm.kgpu.coopmat.muladd.v4i16.v4i8.v4i8.v4i16(i64 17, <4 x i8> %x, <4 x i8> %y, <4 x i16> %z, i32 7)
  ret <4 x i16> %p
}

; CHECK-LABEL: @depth(
; CHECK: ret i32 4
define i32 @depth() {
  %d = call i32 @llvm.kgpu.coopmat.get.depth(i32 0, i32 16, i32 16)
  ret i32 %d
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.kgpu.coopmat.get.depth(i32, i32, i32)
declare <8 x half> @llvm.kgpu.coopmat.layout.annotate.v8f16(i64, i32, i32, <8 x half>)
declare <4 x float> @llvm.kgpu.coopmat.layout.annotate.v4f32(i64, i32, i32, <4 x float>)
declare <4 x i8> @llvm.kgpu.coopmat.layout.annotate.v4i8(i64, i32, i32, <4 x i8>)
declare <4 x i16> @llvm.kgpu.coopmat.layout.annotate.v4i16(i64, i32, i32, <4 x i16>)
declare <4 x float> @llvm.kgpu.coopmat.muladd.v4f32.v8f16.v8f16.v4f32(i64, <8 x half>, <8 x half>, <4 x float>, i32)
declare <4 x i16> @llvm.kgpu.coopmat.muladd.v4i16.v4i8.v4i8.v4i16(i64, <4 x i8>, <4 x i8>, <4 x i16>, i32)
