; The vertex shader for Chains/left-in-registers.ll.
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 0, i32 15, i32 0, i32 0>
@in_position = external constant <4 x float>
@in_uv = external constant <2 x float>
@in_header = external constant i32
@header = external global i32
@row = external global <4 x float>
@length = external global float
@halves = external global <2 x half>

define void @main() {
  %p = call <4 x float> @llvm.kgpu.global.vec.get.reg.v4f32.p0v4f32(<4 x float>* @in_position, i32 0, i32 4)
  %uv = call <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>* @in_uv, i32 0, i32 2)
  %h = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @in_header, i32 0, i32 1)
  %halved = fmul <4 x float> %p, <float 1.0, float 0.5, float 1.0, float 1.0>
  call void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @row, <4 x float> %halved, i32 0, i32 4)
  %next = add i32 %h, 256
  call void @llvm.kgpu.global.iset.reg.p0i32.i32(i32* @header, i32 %next, i32 0, i32 1)
  %narrow = fptrunc <2 x float> %uv to <2 x half>
  %scaled = fmul <2 x half> %narrow, <half 0.5, half 0.5>
  call void @llvm.kgpu.global.fset.reg.p0v2f16.v2f16(<2 x half>* @halves, <2 x half> %scaled, i32 0, i32 2)
  %u = extractelement <2 x float> %uv, i32 0
  %v = extractelement <2 x float> %uv, i32 1
  %sum = fadd float %u, %v
  %twice = fmul float %sum, 2.0
  %length = call float @llvm.sqrt.f32(float %twice)
  call void @llvm.kgpu.global.fset.reg.p0f32.f32(float* @length, float %length, i32 0, i32 1)
  call void @llvm.kgpu.chmask()
  call void @llvm.kgpu.chsh()
  ret void
}

declare <4 x float> @llvm.kgpu.global.vec.get.reg.v4f32.p0v4f32(<4 x float>*, i32, i32)
declare <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>*, i32, i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>*, <4 x float>, i32, i32)
declare void @llvm.kgpu.global.fset.reg.p0v2f16.v2f16(<2 x half>*, <2 x half>, i32, i32)
declare void @llvm.kgpu.global.fset.reg.p0f32.f32(float*, float, i32, i32)
declare void @llvm.kgpu.global.iset.reg.p0i32.i32(i32*, i32, i32, i32)
declare float @llvm.sqrt.f32(float)
declare void @llvm.kgpu.chmask()
declare void @llvm.kgpu.chsh()

!kgpu.symbols.input = !{!0, !1, !2}
!kgpu.symbols.output = !{!3, !4, !5, !6}
!0 = !{<4 x float>* @in_position, i32 2, i32 4, i64 0, i32 36}
!1 = !{<2 x float>* @in_uv, i32 2, i32 2, i64 4, i32 35}
!2 = !{i32* @in_header, i32 4, i32 1, i64 4503599627370496, i32 42500}
; 2^52 + N assigns register N: r1.x, r0.y, r2.x and hr6.x.
!3 = !{<4 x float>* @row, i32 3, i32 4, i64 4503599627370500, i32 36}
!4 = !{i32* @header, i32 5, i32 1, i64 4503599627370497, i32 42500}
!5 = !{float* @length, i32 3, i32 1, i64 4503599627370504, i32 8}
!6 = !{<2 x half>* @halves, i32 3, i32 2, i64 4503599627370520, i32 35}
