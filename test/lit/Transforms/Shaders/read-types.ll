; The component of a texel is the index of a vector element. It isn't narrowed, although that
; element is converted to 16 bits.
; RUN: kclc-opt -run=read-types %s | FileCheck %s
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

; CHECK: extractelement <4 x i32> %table, i32 %x
define i16 @main(i32 %at, <4 x i32> %table) {
  %texel = call <4 x i32> @llvm.kgpu.load.uav.v4i32.i32(i32 0, i32 -1, i32 0, i32 %at)
  %x = extractelement <4 x i32> %texel, i32 0
  %wanted = extractelement <4 x i32> %table, i32 %x
  %short = trunc i32 %wanted to i16
  ret i16 %short
}

declare <4 x i32> @llvm.kgpu.load.uav.v4i32.i32(i32, i32, i32, i32)
