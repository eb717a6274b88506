; A domain shader that hands its vertices over to a geometry shader, in which two corners
; remain of each triangle in the first patch, and one in the others.
; RUN: run-shader --every-generation %S/vertex.ll %S/patch.ll %s %S/corners.ll %S/colours.ll > %t
; RUN: FileCheck %s < %t
; RUN: run-shader --every-generation -O0 %S/vertex.ll %S/patch.ll %s %S/corners.ll %S/colours.ll | diff %t -

; CHECK:      colour[53] = 0 1 1 1
; CHECK-NEXT: colour[54] = 1 0 1 1
; CHECK:      position[3] = -0.3 -0.9 0 1
; CHECK:      BBCBCBCC
; CHECK-NEXT: B.....C.
; CHECK-NEXT: .CBCB...
; CHECK-NEXT: B....M..
; CHECK-NEXT: .CB...M.
; CHECK-NEXT: B.C.....
; CHECK-NEXT: ..M..M..
; CHECK-NEXT: ........

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 9, i32 15, i32 0, i32 0>
@__kstr_DSMetaInfo = constant <2 x i32> <i32 3, i32 2>
@header = external constant i32
@primitive = external constant i32
@where = external constant <3 x float>
@control_points = external constant i32

define void @main() {
  %where = call <3 x float> @llvm.kgpu.global.vec.get.reg.v3f32.p0v3f32(<3 x float>* @where, i32 0, i32 3)
  %h = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @header, i32 0, i32 1)
  %id = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @primitive, i32 0, i32 1)
  %all = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @control_points, i32 0, i32 1)
  %patch.offset = mul i32 %id, 48
  %patch = add i32 %all, %patch.offset
  %p = inttoptr i32 %patch to <4 x float> addrspace(1)*
  %q = getelementptr <4 x float>, <4 x float> addrspace(1)* %p, i32 1
  %r = getelementptr <4 x float>, <4 x float> addrspace(1)* %p, i32 2
  %a = load <4 x float>, <4 x float> addrspace(1)* %p, align 4
  %b = load <4 x float>, <4 x float> addrspace(1)* %q, align 4
  %c = load <4 x float>, <4 x float> addrspace(1)* %r, align 4
  %u = shufflevector <3 x float> %where, <3 x float> undef, <4 x i32> zeroinitializer
  %v = shufflevector <3 x float> %where, <3 x float> undef, <4 x i32> <i32 1, i32 1, i32 1, i32 1>
  %w = shufflevector <3 x float> %where, <3 x float> undef, <4 x i32> <i32 2, i32 2, i32 2, i32 2>
  %aw = fmul <4 x float> %a, %w
  %bu = fmul <4 x float> %b, %u
  %cv = fmul <4 x float> %c, %v
  %ab = fadd <4 x float> %aw, %bu
  %point = fadd <4 x float> %ab, %cv

  %vertex = and i32 %h, 255
  %in.group = lshr i32 %h, 8
  %vertex.offset = shl i32 %vertex, 4
  %primitive.offset = mul i32 %in.group, 48
  %offset = add i32 %vertex.offset, %primitive.offset
  %to = inttoptr i32 %offset to <4 x float> addrspace(3)*
  call void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)* %to, <4 x float> %point)
  call void @llvm.kgpu.global.last.reg.use.p0i32(i32* @header)
  call void @llvm.kgpu.global.last.reg.use.p0i32(i32* @primitive)
  call void @llvm.kgpu.chmask()
  call void @llvm.kgpu.chsh()
  ret void
}

declare <3 x float> @llvm.kgpu.global.vec.get.reg.v3f32.p0v3f32(<3 x float>*, i32, i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)*, <4 x float>)
declare void @llvm.kgpu.global.last.reg.use.p0i32(i32*)
declare void @llvm.kgpu.chmask()
declare void @llvm.kgpu.chsh()

!kgpu.symbols.input = !{!0, !1, !2}
!kgpu.symbols.const = !{!3}
!0 = !{i32* @header, i32 4, i32 1, i64 4503599627370496, i32 42500}
!1 = !{i32* @primitive, i32 4, i32 1, i64 4503599627370497, i32 35844}
!2 = !{<3 x float>* @where, i32 4, i32 3, i64 4, i32 37155}
!3 = !{i32* @control_points, i32 1, i32 1, i64 4503599627370496, i32 41732}
