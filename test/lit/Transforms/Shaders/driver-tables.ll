; Lowers accesses to tables of the driver: buffer descriptors, in which
; the address is the first field on Mk6, and follows four words on
; other chips; and buffers that are textures with rows of 512 elements.
; RUN: kclc-opt -run=UnifiedExpansion,instcombine --chip=0x44021400 %s | FileCheck %s --check-prefixes=CHECK,MK6
; RUN: kclc-opt -run=UnifiedExpansion,instcombine --chip=0x07020000 %s | FileCheck %s --check-prefixes=CHECK,MK5
target datalayout = "e-p:64:64-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

; CHECK-LABEL: @address(
; CHECK: [[N:%.*]] = shl i32 %index, 6
; CHECK: [[L:%.*]] = zext i32 [[N]] to i64
; CHECK: [[P:%.*]] = add i64 [[L]], %table
; MK5:   add i64 [[P]], 16
; MK6-NOT: add i64
; CHECK: [[W:%.*]] = load <2 x i32>{{.*}} !read_only_global_uniform_load
; CHECK: and <2 x i32> [[W]], <i32 -64, i32 131071>
define i64 @address(i64 %table, i32 %index) {
  %a = call i64 @llvm.kgpu.get.physical.resource.addr(i32 16, i64 %table, i32 %index)
  ret i64 %a
}

; A single read if all elements are in the same row, otherwise one for each.
; CHECK-LABEL: @elements(
; CHECK: [[C:%.*]] = and i32 %index, 511
; CHECK: icmp ult i32 [[C]], 509
; CHECK: call <4 x i32> @llvm.kgpu.isample
; CHECK-COUNT-4: call <1 x i32> @llvm.kgpu.isample
; CHECK: phi <4 x i32>
define <4 x i32> @elements(i32 %index) {
  %at = insertelement <2 x i32> undef, i32 %index, i32 0
  %a = call <4 x i32> @llvm.kgpu.isam.ext.v4i32.i32.v2i32.i32(i32 1, i32 -1, i32 -1, i32 5, i32 0, <2 x i32> %at, i32 0)
  ret <4 x i32> %a
}

; CHECK-LABEL: @known(
; CHECK: call <2 x i32> @llvm.kgpu.isample{{.*}} <2 x i32> <i32 0, i32 510>
; CHECK: call <2 x i32> @llvm.kgpu.isample{{.*}} <2 x i32> <i32 1, i32 0>
; CHECK-NOT: phi
define <4 x i32> @known() {
  %a = call <4 x i32> @llvm.kgpu.isam.ext.v4i32.i32.v2i32.i32(i32 1, i32 -1, i32 -1, i32 5, i32 0, <2 x i32> <i32 510, i32 0>, i32 0)
  ret <4 x i32> %a
}

declare i64 @llvm.kgpu.get.physical.resource.addr(i32, i64, i32)
declare <4 x i32> @llvm.kgpu.isam.ext.v4i32.i32.v2i32.i32(i32, i32, i32, i32, i32, <2 x i32>, i32)
