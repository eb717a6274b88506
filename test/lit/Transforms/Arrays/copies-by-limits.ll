; Removes copies that are only read, up to limits that options can set.
; RUN: kclc-opt -run=kgpu-array-copy-propagation %s | FileCheck %s --check-prefixes=CHECK,GLOBAL,LOCAL
; RUN: kclc-opt -run=kgpu-array-copy-propagation -min-elision-temp-array-size-local-src=9 %s | FileCheck %s --check-prefixes=CHECK,GLOBAL,NEAR
; RUN: kclc-opt -run=kgpu-array-copy-propagation -max-def-use-traversal-depth=0 %s | FileCheck %s --check-prefixes=CHECK,KEPT
; RUN: kclc-opt -run=kgpu-array-copy-propagation -max-region-search-depth=0 %s | FileCheck %s --check-prefixes=CHECK,KEPT
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

; CHECK-LABEL: @global(
; GLOBAL-NOT:  alloca
; KEPT:        alloca
; CHECK:       ret
define i32 @global(i8 addrspace(1)* %from, i32 %i) {
  %t = alloca [9 x i32]
  %b = bitcast [9 x i32]* %t to i8*
  call void @llvm.memcpy.p0i8.p1i8.i32(i8* align 4 %b, i8 addrspace(1)* align 4 %from, i32 36, i1 false)
  %p = getelementptr [9 x i32], [9 x i32]* %t, i32 0, i32 %i
  %x = load i32, i32* %p
  ret i32 %x
}

; CHECK-LABEL: @local(
; LOCAL-NOT:   alloca
; NEAR:        alloca
; KEPT:        alloca
; CHECK:       ret
define i32 @local(i8 addrspace(3)* %from, i32 %i) {
  %t = alloca [9 x i32]
  %b = bitcast [9 x i32]* %t to i8*
  call void @llvm.memcpy.p0i8.p3i8.i32(i8* align 4 %b, i8 addrspace(3)* align 4 %from, i32 36, i1 false)
  %p = getelementptr [9 x i32], [9 x i32]* %t, i32 0, i32 %i
  %x = load i32, i32* %p
  ret i32 %x
}

declare void @llvm.memcpy.p0i8.p1i8.i32(i8*, i8 addrspace(1)*, i32, i1)
declare void @llvm.memcpy.p0i8.p3i8.i32(i8*, i8 addrspace(3)*, i32, i1)
