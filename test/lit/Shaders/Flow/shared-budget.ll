; Half and full registers share the small budget of this shader. Parts of spilled live
; ranges are evicted from the highest registers if the outputs need more registers of
; the other width. Only the red component of the colour is written.
; RUN: run-shader --chip=0x06010000 --registers=8 %S/../Stages/vertex.ll %s | FileCheck %s
; RUN: run-shader --chip=0x06010000 --registers=13 %S/../Stages/vertex.ll %s | FileCheck %s

; CHECK:      position[2]
; CHECK-NEXT: {{00[RW][RW]00[RW][.]}}
; CHECK-NEXT: {{00[RW][RW]00[.][.]}}

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>
@ij = external constant <2 x float>
@uv = external constant <2 x float>
@color = external global <4 x float>
@numbers = external global <4 x i32>
@more = external global <3 x i32>
@single = external global float
@table = internal addrspace(2) constant [32 x <4 x i8>] [
  <4 x i8> <i8 0, i8 37, i8 74, i8 111>, <4 x i8> <i8 1, i8 38, i8 75, i8 112>,
  <4 x i8> <i8 2, i8 39, i8 76, i8 113>, <4 x i8> <i8 3, i8 40, i8 77, i8 114>,
  <4 x i8> <i8 4, i8 41, i8 78, i8 115>, <4 x i8> <i8 5, i8 42, i8 79, i8 116>,
  <4 x i8> <i8 6, i8 43, i8 80, i8 117>, <4 x i8> <i8 7, i8 44, i8 81, i8 118>,
  <4 x i8> <i8 8, i8 45, i8 82, i8 119>, <4 x i8> <i8 9, i8 46, i8 83, i8 120>,
  <4 x i8> <i8 10, i8 47, i8 84, i8 121>, <4 x i8> <i8 11, i8 48, i8 85, i8 122>,
  <4 x i8> <i8 12, i8 49, i8 86, i8 123>, <4 x i8> <i8 13, i8 50, i8 87, i8 124>,
  <4 x i8> <i8 14, i8 51, i8 88, i8 125>, <4 x i8> <i8 15, i8 52, i8 89, i8 126>,
  <4 x i8> <i8 16, i8 53, i8 90, i8 0>, <4 x i8> <i8 17, i8 54, i8 91, i8 1>,
  <4 x i8> <i8 18, i8 55, i8 92, i8 2>, <4 x i8> <i8 19, i8 56, i8 93, i8 3>,
  <4 x i8> <i8 20, i8 57, i8 94, i8 4>, <4 x i8> <i8 21, i8 58, i8 95, i8 5>,
  <4 x i8> <i8 22, i8 59, i8 96, i8 6>, <4 x i8> <i8 23, i8 60, i8 97, i8 7>,
  <4 x i8> <i8 24, i8 61, i8 98, i8 8>, <4 x i8> <i8 25, i8 62, i8 99, i8 9>,
  <4 x i8> <i8 26, i8 63, i8 100, i8 10>, <4 x i8> <i8 27, i8 64, i8 101, i8 11>,
  <4 x i8> <i8 28, i8 65, i8 102, i8 12>, <4 x i8> <i8 29, i8 66, i8 103, i8 13>,
  <4 x i8> <i8 30, i8 67, i8 104, i8 14>, <4 x i8> <i8 31, i8 68, i8 105, i8 15>]

define void @main() {
  %ij = call <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>* @ij, i32 0, i32 2)
  %u = call float @llvm.kgpu.interp.f32(i32 2, i32 4, i32 0, <2 x float> %ij)
  %large = fmul float %u, 1.600000e+01
  %n = fptosi float %large to i32
  %row = and i32 %n, 31
  %at = getelementptr [32 x <4 x i8>], [32 x <4 x i8>] addrspace(2)* @table, i32 0, i32 %row
  %four = load <4 x i8>, <4 x i8> addrspace(2)* %at
  %third = extractelement <4 x i8> %four, i32 2
  %wide = zext i8 %third to i32
  %odd = and i32 %wide, 1
  %red = uitofp i32 %odd to float
  call void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>* @color, float %red, i32 0, i32 1)
  call void @llvm.kgpu.global.iset.reg.p0v4i32.i32(<4 x i32>* @numbers, i32 %wide, i32 1, i32 1)
  call void @llvm.kgpu.global.iset.reg.p0v3i32.i32(<3 x i32>* @more, i32 0, i32 2, i32 1)
  call void @llvm.kgpu.global.fset.reg.p0f32.f32(float* @single, float 0.000000e+00, i32 0, i32 1)
  ret void
}

declare <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>*, i32, i32)
declare float @llvm.kgpu.interp.f32(i32, i32, i32, <2 x float>)
declare void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>*, float, i32, i32)
declare void @llvm.kgpu.global.iset.reg.p0v4i32.i32(<4 x i32>*, i32, i32, i32)
declare void @llvm.kgpu.global.iset.reg.p0v3i32.i32(<3 x i32>*, i32, i32, i32)
declare void @llvm.kgpu.global.fset.reg.p0f32.f32(float*, float, i32, i32)

!kgpu.symbols.input = !{!0, !1}
!kgpu.symbols.output = !{!2, !3, !4, !5}
!0 = !{<2 x float>* @ij, i32 4, i32 2, i64 0, i32 2339}
!1 = !{<2 x float>* @uv, i32 9, i32 2, i64 18014398509481988, i32 35}
!2 = !{<4 x float>* @color, i32 5, i32 4, i64 0, i32 8228}
!3 = !{<4 x i32>* @numbers, i32 5, i32 4, i64 4, i32 8216}
!4 = !{<3 x i32>* @more, i32 5, i32 3, i64 8, i32 8215}
!5 = !{float* @single, i32 5, i32 1, i64 12, i32 8200}
