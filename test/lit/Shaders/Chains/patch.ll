; A hull shader: control points move towards the centre of their patch, which one lane
; computes and all lanes read. The last patch is dropped.
; RUN: run-shader --every-generation %S/vertex.ll %s %S/surface.ll %S/colours.ll > %t
; RUN: FileCheck %s < %t
; RUN: run-shader --every-generation -O0 %S/vertex.ll %s %S/surface.ll %S/colours.ll | diff %t -

; CHECK:      factors[0] = 3 3 3 3
; CHECK-NEXT: factors[1] = 2 2 2 2
; CHECK-NEXT: factors[2] = 1 1 1 1
; CHECK-NEXT: factors[3] = 0 0 0 0
; CHECK:      position[39] = -0.6 -0.6 0 1
; CHECK-NEXT: position[40] = 0.3 -0.6 0 1
; CHECK-NEXT: position[41] = -0.6 0.3 0 1
; CHECK-NEXT: BBCCCCBB

; All components of a point are loaded at once.
; RUN: run-shader --assembly %s | FileCheck --check-prefix=LOADS %s
; LOADS-COUNT-5: ldlw.{{.*}}, 4;
; LOADS-NOT:     ldlw

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

; Shader type 8, language 15.
@__kstr_gShaderLang = constant <4 x i32> <i32 8, i32 15, i32 0, i32 0>
; Largest factor (64.0), control points that the shader reads and writes; bytes for each
; patch: of its control points, constants and factors; clockwise triangles, triangular
; patches, whole factors.
@__kstr_HSMetaInfo = constant <9 x i32> <i32 1115684864, i32 3, i32 3, i32 48, i32 16, i32 16, i32 3, i32 2, i32 1>
@header = external constant i32
@primitive = external constant i32
@control_points = external constant i32
@patch_constants = external constant i32
@factors = external constant i32

define void @main() {
entry:
  call void @llvm.kstr.barrier(i32 1)
  %h = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @header, i32 0, i32 1)
  %id = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @primitive, i32 0, i32 1)
  %own = and i32 %h, 255
  %in.group = lshr i32 %h, 8
  %first = mul i32 %in.group, 48
  %points = inttoptr i32 %first to i32*
  ; The centre follows the vertices of the group.
  %centre.offset = shl i32 %in.group, 4
  %centre.place = add i32 %centre.offset, 1024
  %is.first = icmp eq i32 %own, 0
  br i1 %is.first, label %compute, label %move

compute:
  %p0 = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %points, i32 0)
  %p1 = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %points, i32 16)
  %p2 = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %points, i32 32)
  %p01 = fadd <4 x float> %p0, %p1
  %sum = fadd <4 x float> %p01, %p2
  %mean = fmul <4 x float> %sum, <float 0x3FD5555560000000, float 0x3FD5555560000000, float 0x3FD5555560000000, float 0x3FD5555560000000>
  %to.centre = inttoptr i32 %centre.place to <4 x float> addrspace(3)*
  call void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)* %to.centre, <4 x float> %mean)
  br label %move

move:
  call void @llvm.kstr.barrier(i32 1)
  %from.centre = inttoptr i32 %centre.place to i32*
  %centre = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %from.centre, i32 0)
  %own.offset = shl i32 %own, 4
  %own.place = add i32 %first, %own.offset
  %from = inttoptr i32 %own.place to i32*
  %point = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %from, i32 0)
  %f.id = uitofp i32 %id to float
  %share = fmul float %f.id, 2.500000e-01
  %share1 = insertelement <4 x float> undef, float %share, i32 0
  %share4 = shufflevector <4 x float> %share1, <4 x float> undef, <4 x i32> zeroinitializer
  %distance = fsub <4 x float> %centre, %point
  %way = fmul <4 x float> %distance, %share4
  %moved = fadd <4 x float> %point, %way
  %all = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @control_points, i32 0, i32 1)
  %patch.offset = mul i32 %id, 48
  %patch = add i32 %all, %patch.offset
  %place = add i32 %patch, %own.offset
  %to = inttoptr i32 %place to <4 x float> addrspace(1)*
  store <4 x float> %moved, <4 x float> addrspace(1)* %to, align 4
  br i1 %is.first, label %describe, label %done

describe:
  %offset = shl i32 %id, 4
  %constants = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @patch_constants, i32 0, i32 1)
  %constants.place = add i32 %constants, %offset
  %to.constants = inttoptr i32 %constants.place to float addrspace(1)*
  store float %f.id, float addrspace(1)* %to.constants, align 4
  %factors = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @factors, i32 0, i32 1)
  %factors.place = add i32 %factors, %offset
  %to.factors = inttoptr i32 %factors.place to <4 x float> addrspace(1)*
  ; 3, 2, 1, and none for the last patch.
  %factor = fsub float 3.000000e+00, %f.id
  %factor1 = insertelement <4 x float> undef, float %factor, i32 0
  %factor4 = shufflevector <4 x float> %factor1, <4 x float> undef, <4 x i32> zeroinitializer
  store <4 x float> %factor4, <4 x float> addrspace(1)* %to.factors, align 4
  br label %done

done:
  ret void
}

declare void @llvm.kstr.barrier(i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare <4 x float> @llvm.kgpu.fldlw.v4f32(i32*, i32)
declare void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)*, <4 x float>)

!kgpu.symbols.input = !{!0, !1}
!kgpu.symbols.const = !{!2, !3, !4}
!0 = !{i32* @header, i32 4, i32 1, i64 4503599627370496, i32 42500}
!1 = !{i32* @primitive, i32 4, i32 1, i64 4503599627370497, i32 35844}
; Uniforms with the addresses of the buffers: 4 + 256 * 163, 164 and 165.
!2 = !{i32* @control_points, i32 1, i32 1, i64 4503599627370496, i32 41732}
!3 = !{i32* @patch_constants, i32 1, i32 1, i64 4503599627370497, i32 41988}
!4 = !{i32* @factors, i32 1, i32 1, i64 4503599627370498, i32 42244}
