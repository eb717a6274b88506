; A driver may store to local memory by private pointers. Loads by local pointers see these
; stores, and the other way round.
; RUN: run-shader --every-generation %S/vertex.ll %s %S/surface.ll | FileCheck %s
; RUN: run-shader --every-generation -O=0 %S/vertex.ll %s %S/surface.ll | FileCheck %s

; CHECK:      factors[0] = 14 14 14 14
; CHECK-NEXT: factors[1] = 14 14 14 14

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 8, i32 15, i32 0, i32 0>
; patch.ll describes these numbers.
@__kstr_HSMetaInfo = constant <9 x i32> <i32 1115684864, i32 3, i32 3, i32 48, i32 16, i32 16, i32 3, i32 2, i32 1>
@header = external constant i32
@primitive = external constant i32
@factors = external constant i32

define void @main() {
  call void @llvm.kstr.barrier(i32 1)
  %h = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @header, i32 0, i32 1)
  %id = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @primitive, i32 0, i32 1)
  ; Each lane has a place of its own after the vertices.
  %own = shl i32 %h, 2
  %at = add i32 %own, 8192
  %local = inttoptr i32 %at to i32 addrspace(3)*
  %private = inttoptr i32 %at to i32*
  store i32 4, i32 addrspace(3)* %local, align 4
  %four = call i32 @llvm.kgpu.ldlw.i32(i32* %private, i32 0)
  call void @llvm.kgpu.stlw.p0i32.i32(i32* %private, i32 10)
  %ten = load i32, i32 addrspace(3)* %local, align 4
  %sum = add i32 %four, %ten
  %factor = uitofp i32 %sum to float
  %first = insertelement <4 x float> undef, float %factor, i32 0
  %all = shufflevector <4 x float> %first, <4 x float> undef, <4 x i32> zeroinitializer
  %factors = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @factors, i32 0, i32 1)
  %offset = shl i32 %id, 4
  %place = add i32 %factors, %offset
  %to = inttoptr i32 %place to <4 x float> addrspace(1)*
  store <4 x float> %all, <4 x float> addrspace(1)* %to, align 4
  ret void
}

declare void @llvm.kstr.barrier(i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare i32 @llvm.kgpu.ldlw.i32(i32*, i32)
declare void @llvm.kgpu.stlw.p0i32.i32(i32*, i32)

!kgpu.symbols.input = !{!0, !1}
!kgpu.symbols.const = !{!2}
!0 = !{i32* @header, i32 4, i32 1, i64 4503599627370496, i32 42500}
!1 = !{i32* @primitive, i32 4, i32 1, i64 4503599627370497, i32 35844}
!2 = !{i32* @factors, i32 1, i32 1, i64 4503599627370496, i32 42244}
