; Stores vertices of 40 words for Chains/wide-vertices.ll. All words are computed before the
; first one is stored.
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 0, i32 15, i32 0, i32 0>
@in_uv = external constant <2 x float>
@header = external constant i32

define void @main() {
  %uv = call <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>* @in_uv, i32 0, i32 2)
  %row0 = shufflevector <2 x float> %uv, <2 x float> undef, <4 x i32> <i32 0, i32 1, i32 0, i32 1>
  %row1 = fadd <4 x float> %row0, <float 1.0, float 1.0, float 1.0, float 1.0>
  %row2 = fadd <4 x float> %row1, <float 1.0, float 1.0, float 1.0, float 1.0>
  %row3 = fadd <4 x float> %row2, <float 1.0, float 1.0, float 1.0, float 1.0>
  %row4 = fadd <4 x float> %row3, <float 1.0, float 1.0, float 1.0, float 1.0>
  %row5 = fadd <4 x float> %row4, <float 1.0, float 1.0, float 1.0, float 1.0>
  %row6 = fadd <4 x float> %row5, <float 1.0, float 1.0, float 1.0, float 1.0>
  %row7 = fadd <4 x float> %row6, <float 1.0, float 1.0, float 1.0, float 1.0>
  %row8 = fadd <4 x float> %row7, <float 1.0, float 1.0, float 1.0, float 1.0>
  %row9 = fadd <4 x float> %row8, <float 1.0, float 1.0, float 1.0, float 1.0>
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
  %totals.first = insertelement <4 x float> undef, float %total, i32 0
  %totals = shufflevector <4 x float> %totals.first, <4 x float> undef, <4 x i32> zeroinitializer
  %header = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @header, i32 0, i32 1)
  %first = call i32 @getFirstByte(i32 %header)
  %to = inttoptr i32 %first to [10 x <4 x float>] addrspace(3)*
  %scaled0 = fmul <4 x float> %row0, %totals
  %to0 = getelementptr [10 x <4 x float>], [10 x <4 x float>] addrspace(3)* %to, i32 0, i32 0
  call void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)* %to0, <4 x float> %scaled0)
  %scaled1 = fmul <4 x float> %row1, %totals
  %to1 = getelementptr [10 x <4 x float>], [10 x <4 x float>] addrspace(3)* %to, i32 0, i32 1
  call void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)* %to1, <4 x float> %scaled1)
  %scaled2 = fmul <4 x float> %row2, %totals
  %to2 = getelementptr [10 x <4 x float>], [10 x <4 x float>] addrspace(3)* %to, i32 0, i32 2
  call void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)* %to2, <4 x float> %scaled2)
  %scaled3 = fmul <4 x float> %row3, %totals
  %to3 = getelementptr [10 x <4 x float>], [10 x <4 x float>] addrspace(3)* %to, i32 0, i32 3
  call void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)* %to3, <4 x float> %scaled3)
  %scaled4 = fmul <4 x float> %row4, %totals
  %to4 = getelementptr [10 x <4 x float>], [10 x <4 x float>] addrspace(3)* %to, i32 0, i32 4
  call void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)* %to4, <4 x float> %scaled4)
  %scaled5 = fmul <4 x float> %row5, %totals
  %to5 = getelementptr [10 x <4 x float>], [10 x <4 x float>] addrspace(3)* %to, i32 0, i32 5
  call void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)* %to5, <4 x float> %scaled5)
  %scaled6 = fmul <4 x float> %row6, %totals
  %to6 = getelementptr [10 x <4 x float>], [10 x <4 x float>] addrspace(3)* %to, i32 0, i32 6
  call void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)* %to6, <4 x float> %scaled6)
  %scaled7 = fmul <4 x float> %row7, %totals
  %to7 = getelementptr [10 x <4 x float>], [10 x <4 x float>] addrspace(3)* %to, i32 0, i32 7
  call void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)* %to7, <4 x float> %scaled7)
  %scaled8 = fmul <4 x float> %row8, %totals
  %to8 = getelementptr [10 x <4 x float>], [10 x <4 x float>] addrspace(3)* %to, i32 0, i32 8
  call void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)* %to8, <4 x float> %scaled8)
  %scaled9 = fmul <4 x float> %row9, %totals
  %to9 = getelementptr [10 x <4 x float>], [10 x <4 x float>] addrspace(3)* %to, i32 0, i32 9
  call void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)* %to9, <4 x float> %scaled9)
  call void @llvm.kgpu.global.last.reg.use.p0i32(i32* @header)
  call void @llvm.kgpu.chmask()
  call void @llvm.kgpu.chsh()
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

declare <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>*, i32, i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)*, <4 x float>)
declare void @llvm.kgpu.global.last.reg.use.p0i32(i32*)
declare void @llvm.kgpu.chmask()
declare void @llvm.kgpu.chsh()

!kgpu.symbols.input = !{!0, !1}
!0 = !{<2 x float>* @in_uv, i32 2, i32 2, i64 4, i32 35}
!1 = !{i32* @header, i32 4, i32 1, i64 4503599627370496, i32 42500}
