; A vertex has 40 words, which are all necessary until the end of the vertex shader, and then
; until the end of this one. With few registers, both keep some in private memory.
; RUN: run-shader --every-generation %heads/wide-vertices.ll %s > %t
; RUN: FileCheck %s < %t
; RUN: run-shader --every-generation -O0 %heads/wide-vertices.ll %s | diff %t -
; RUN: run-shader --every-generation --registers=8 %heads/wide-vertices.ll %s | diff %t -
; RUN: run-shader --registers=8 --options="-verify-machineinstrs -gra-stress-test" --cycles %heads/wide-vertices.ll %s | FileCheck --check-prefixes=SPILLED,CHECK %s
; SPILLED:      {{ [1-9][0-9]*}} private
; SPILLED-NEXT: {{ [1-9][0-9]*}} private

; CHECK:      result[0] = 14712.5 11605 14712.5 11605
; CHECK-NEXT: result[1] = 11605 14712.5 11605 14712.5
; CHECK-NEXT: result[2] = 9078.75 9078.75 9078.75 9078.75
; CHECK-NEXT: result[3] = 14712.5 11605 14712.5 11605
; CHECK-NEXT: result[4] = 17728.8 17728.8 17728.8 17728.8
; CHECK-NEXT: result[5] = 11605 14712.5 11605 14712.5

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 2, i32 15, i32 0, i32 0>
; One instance, 3 input vertices, triangles to triangle strips, 3 output vertices.
@__kstr_GSMetaInfo = constant <6 x i32> <i32 1, i32 3, i32 3, i32 3, i32 0, i32 3>
@header = external constant i32
@result = external global <4 x float>

define void @main() {
  call void @llvm.kstr.barrier(i32 1)
  %header = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @header, i32 0, i32 1)
  %own = and i32 %header, 255
  %after = add i32 %own, 1
  %next = urem i32 %after, 3
  %primitive = and i32 %header, -256
  %neighbour = or i32 %primitive, %next
  %first = call i32 @getFirstByte(i32 %neighbour)
  %from = inttoptr i32 %first to i32*
  %row0 = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %from, i32 0)
  %row1 = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %from, i32 16)
  %row2 = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %from, i32 32)
  %row3 = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %from, i32 48)
  %row4 = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %from, i32 64)
  %row5 = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %from, i32 80)
  %row6 = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %from, i32 96)
  %row7 = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %from, i32 112)
  %row8 = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %from, i32 128)
  %row9 = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %from, i32 144)
  %sum1 = fadd <4 x float> %row0, %row1
  %sum2 = fadd <4 x float> %sum1, %row2
  %sum3 = fadd <4 x float> %sum2, %row3
  %sum4 = fadd <4 x float> %sum3, %row4
  %sum5 = fadd <4 x float> %sum4, %row5
  %sum6 = fadd <4 x float> %sum5, %row6
  %sum7 = fadd <4 x float> %sum6, %row7
  %sum8 = fadd <4 x float> %sum7, %row8
  %sum9 = fadd <4 x float> %sum8, %row9
  %part0 = extractelement <4 x float> %sum9, i32 0
  %part1 = extractelement <4 x float> %sum9, i32 1
  %part2 = extractelement <4 x float> %sum9, i32 2
  %part3 = extractelement <4 x float> %sum9, i32 3
  %part01 = fadd float %part0, %part1
  %part23 = fadd float %part2, %part3
  %total = fadd float %part01, %part23
  %mean = fmul float %total, 0x3F90000000000000
  %means.first = insertelement <4 x float> undef, float %mean, i32 0
  %means = shufflevector <4 x float> %means.first, <4 x float> undef, <4 x i32> zeroinitializer
  %is.larger0 = fcmp ogt <4 x float> %row0, %means
  %limited0 = select <4 x i1> %is.larger0, <4 x float> %row0, <4 x float> %means
  %is.larger1 = fcmp ogt <4 x float> %row1, %means
  %limited1 = select <4 x i1> %is.larger1, <4 x float> %row1, <4 x float> %means
  %result1 = fadd <4 x float> %limited0, %limited1
  %is.larger2 = fcmp ogt <4 x float> %row2, %means
  %limited2 = select <4 x i1> %is.larger2, <4 x float> %row2, <4 x float> %means
  %result2 = fadd <4 x float> %result1, %limited2
  %is.larger3 = fcmp ogt <4 x float> %row3, %means
  %limited3 = select <4 x i1> %is.larger3, <4 x float> %row3, <4 x float> %means
  %result3 = fadd <4 x float> %result2, %limited3
  %is.larger4 = fcmp ogt <4 x float> %row4, %means
  %limited4 = select <4 x i1> %is.larger4, <4 x float> %row4, <4 x float> %means
  %result4 = fadd <4 x float> %result3, %limited4
  %is.larger5 = fcmp ogt <4 x float> %row5, %means
  %limited5 = select <4 x i1> %is.larger5, <4 x float> %row5, <4 x float> %means
  %result5 = fadd <4 x float> %result4, %limited5
  %is.larger6 = fcmp ogt <4 x float> %row6, %means
  %limited6 = select <4 x i1> %is.larger6, <4 x float> %row6, <4 x float> %means
  %result6 = fadd <4 x float> %result5, %limited6
  %is.larger7 = fcmp ogt <4 x float> %row7, %means
  %limited7 = select <4 x i1> %is.larger7, <4 x float> %row7, <4 x float> %means
  %result7 = fadd <4 x float> %result6, %limited7
  %is.larger8 = fcmp ogt <4 x float> %row8, %means
  %limited8 = select <4 x i1> %is.larger8, <4 x float> %row8, <4 x float> %means
  %result8 = fadd <4 x float> %result7, %limited8
  %is.larger9 = fcmp ogt <4 x float> %row9, %means
  %limited9 = select <4 x i1> %is.larger9, <4 x float> %row9, <4 x float> %means
  %result9 = fadd <4 x float> %result8, %limited9
  call void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @result, <4 x float> %result9, i32 0, i32 4)
  ret void
}

define internal i32 @getFirstByte(i32 %vertex) alwaysinline {
  %in.primitive = and i32 %vertex, 255
  %primitive = lshr i32 %vertex, 8
  %before = mul i32 %primitive, 3
  %number = add i32 %before, %in.primitive
  %byte = mul i32 %number, 160
  ret i32 %byte
}

declare void @llvm.kstr.barrier(i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare <4 x float> @llvm.kgpu.fldlw.v4f32(i32*, i32)
declare void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>*, <4 x float>, i32, i32)

!kgpu.symbols.input = !{!0}
!kgpu.symbols.output = !{!1}
!kgpu.previous.vertex.size = !{!2}
!0 = !{i32* @header, i32 4, i32 1, i64 4503599627370496, i32 42500}
!1 = !{<4 x float>* @result, i32 3, i32 4, i64 4, i32 36}
!2 = !{i32 3}
