; A hull shader that makes three control points of each vertex, so that two of three lanes
; begin with it. 48 values are live across a barrier, which don't fit into 8 registers.
; RUN: run-shader --every-generation %S/vertex.ll %s %S/surface.ll %S/colours.ll > %t
; RUN: FileCheck %s < %t
; RUN: run-shader --every-generation -O0 %S/vertex.ll %s %S/surface.ll %S/colours.ll | diff %t -
; RUN: run-shader --every-generation --registers=8 %S/vertex.ll %s %S/surface.ll %S/colours.ll | diff %t -
; RUN: run-shader --registers=8 --cycles %S/vertex.ll %s %S/surface.ll | FileCheck --check-prefix=SPILLED %s
; SPILLED: more-control-points.ll:{{.*}} {{[1-9][0-9]*}} private

; CHECK:      colour[0] = 0.125 0 1 1
; CHECK:      colour[3] = 0.0625 0 1 1
; CHECK:      BBB..BBB
; CHECK-NEXT: BB....BB
; CHECK-NEXT: B......B
; CHECK-NEXT: ........
; CHECK-NEXT: ........
; CHECK-NEXT: B.......
; CHECK-NEXT: BB......
; CHECK-NEXT: BBB.....

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 8, i32 15, i32 0, i32 0>
; As in patch.ll, but one control point becomes three.
@__kstr_HSMetaInfo = constant <9 x i32> <i32 1115684864, i32 1, i32 3, i32 48, i32 16, i32 16, i32 3, i32 2, i32 1>
@header = external constant i32
@primitive = external constant i32
@control_points = external constant i32
@patch_constants = external constant i32
@factors = external constant i32

define internal i32 @sum(<16 x i32> %v16) alwaysinline {
  %l8 = shufflevector <16 x i32> %v16, <16 x i32> undef, <8 x i32> <i32 0, i32 1, i32 2, i32 3, i32 4, i32 5, i32 6, i32 7>
  %h8 = shufflevector <16 x i32> %v16, <16 x i32> undef, <8 x i32> <i32 8, i32 9, i32 10, i32 11, i32 12, i32 13, i32 14, i32 15>
  %v8 = add <8 x i32> %l8, %h8
  %l4 = shufflevector <8 x i32> %v8, <8 x i32> undef, <4 x i32> <i32 0, i32 1, i32 2, i32 3>
  %h4 = shufflevector <8 x i32> %v8, <8 x i32> undef, <4 x i32> <i32 4, i32 5, i32 6, i32 7>
  %v4 = add <4 x i32> %l4, %h4
  %l2 = shufflevector <4 x i32> %v4, <4 x i32> undef, <2 x i32> <i32 0, i32 1>
  %h2 = shufflevector <4 x i32> %v4, <4 x i32> undef, <2 x i32> <i32 2, i32 3>
  %v2 = add <2 x i32> %l2, %h2
  %a = extractelement <2 x i32> %v2, i32 0
  %b = extractelement <2 x i32> %v2, i32 1
  %r = add i32 %a, %b
  ret i32 %r
}

define void @main() {
entry:
  call void @llvm.kstr.barrier(i32 1)
  %h = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @header, i32 0, i32 1)
  %id = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @primitive, i32 0, i32 1)
  %own = and i32 %h, 255
  %in.group = lshr i32 %h, 8
  %vertex = mul i32 %in.group, 48
  %from = inttoptr i32 %vertex to i32*
  %point = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %from, i32 0)
  %bits = bitcast <4 x float> %point to <4 x i32>
  %x = extractelement <4 x i32> %bits, i32 0
  %seed = add i32 %x, %h
  %seed1 = insertelement <16 x i32> undef, i32 %seed, i32 0
  %all = shufflevector <16 x i32> %seed1, <16 x i32> undef, <16 x i32> zeroinitializer
  %a = mul <16 x i32> %all, <i32 3, i32 5, i32 7, i32 9, i32 11, i32 13, i32 15, i32 17, i32 19, i32 21, i32 23, i32 25, i32 27, i32 29, i32 31, i32 33>
  %b = mul <16 x i32> %a, %a
  %c = mul <16 x i32> %b, %a
  %sum = call i32 @sum(<16 x i32> %c)
  %own.offset = shl i32 %own, 2
  %sums = add i32 %vertex, 1024
  %sum.place = add i32 %sums, %own.offset
  %to = inttoptr i32 %sum.place to i32 addrspace(3)*
  call void @llvm.kgpu.stlw.p3i32.i32(i32 addrspace(3)* %to, i32 %sum)
  call void @llvm.kstr.barrier(i32 1)
  ; The sum of the last lane, or of the first one in the last lane.
  %other.offset = sub i32 8, %own.offset
  %other.place = add i32 %sums, %other.offset
  %from.other = inttoptr i32 %other.place to i32*
  %other = call i32 @llvm.kgpu.ldlw.i32(i32* %from.other, i32 0)
  %ab = xor <16 x i32> %a, %b
  %abc = mul <16 x i32> %ab, %c
  %again = call i32 @sum(<16 x i32> %abc)
  %number = xor i32 %other, %again
  %high = lshr i32 %number, 28
  %sixteenths = uitofp i32 %high to float
  %f = fmul float %sixteenths, 6.250000e-02

  ; The other two are nearer to the middle of the picture.
  %is.second = icmp eq i32 %own, 1
  %is.third = icmp eq i32 %own, 2
  %factor.x = select i1 %is.second, float 1.250000e-01, float 1.000000e+00
  %factor.y = select i1 %is.third, float 1.250000e-01, float 1.000000e+00
  %factor0 = insertelement <4 x float> <float undef, float undef, float 1.0, float 1.0>, float %factor.x, i32 0
  %factor1 = insertelement <4 x float> %factor0, float %factor.y, i32 1
  %corner = fmul <4 x float> %point, %factor1
  %points = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @control_points, i32 0, i32 1)
  %patch.offset = mul i32 %id, 48
  %patch = add i32 %points, %patch.offset
  %point.offset = shl i32 %own, 4
  %place = add i32 %patch, %point.offset
  %to.point = inttoptr i32 %place to <4 x float> addrspace(1)*
  store <4 x float> %corner, <4 x float> addrspace(1)* %to.point, align 4

  %offset = shl i32 %id, 4
  %constants = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @patch_constants, i32 0, i32 1)
  %constants.place = add i32 %constants, %offset
  %constant.place = add i32 %constants.place, %own.offset
  %to.constant = inttoptr i32 %constant.place to float addrspace(1)*
  store float %f, float addrspace(1)* %to.constant, align 4

  ; All lanes write the same factors.
  %factors = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @factors, i32 0, i32 1)
  %factors.place = add i32 %factors, %offset
  %to.factors = inttoptr i32 %factors.place to <4 x float> addrspace(1)*
  store <4 x float> <float 1.0, float 1.0, float 1.0, float 1.0>, <4 x float> addrspace(1)* %to.factors, align 4
  ret void
}

declare void @llvm.kstr.barrier(i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare i32 @llvm.kgpu.ldlw.i32(i32*, i32)
declare <4 x float> @llvm.kgpu.fldlw.v4f32(i32*, i32)
declare void @llvm.kgpu.stlw.p3i32.i32(i32 addrspace(3)*, i32)

!kgpu.symbols.input = !{!0, !1}
!kgpu.symbols.const = !{!2, !3, !4}
!0 = !{i32* @header, i32 4, i32 1, i64 4503599627370496, i32 42500}
!1 = !{i32* @primitive, i32 4, i32 1, i64 4503599627370497, i32 35844}
!2 = !{i32* @control_points, i32 1, i32 1, i64 4503599627370496, i32 41732}
!3 = !{i32* @patch_constants, i32 1, i32 1, i64 4503599627370497, i32 41988}
!4 = !{i32* @factors, i32 1, i32 1, i64 4503599627370498, i32 42244}
