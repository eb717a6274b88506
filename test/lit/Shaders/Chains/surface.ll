; A domain shader: interpolates the control points of a triangular patch. Vertices within an
; edge are green, so that the picture shows into how many triangles a patch is divided.
; RUN: run-shader --every-generation --options=-verify-machineinstrs %S/vertex.ll %S/patch.ll %s %S/colours.ll | FileCheck %s

; CHECK:      colour[0] = 0 0 1 1
; CHECK-NEXT: colour[1] = 0 0.888889 1 1
; CHECK:      position[0] = -0.9 -0.9 0 1
; CHECK-NEXT: position[1] = -0.3 -0.9 0 1
; CHECK-NEXT: position[2] = -0.9 -0.3 0 1
; CHECK:      BBCCCCBB
; CHECK-NEXT: BBCCCCB.
; CHECK-NEXT: BBMMCCM.
; CHECK-NEXT: BBMCCWW.
; CHECK-NEXT: BBCCWWW.
; CHECK-NEXT: BBCWWWW.
; CHECK-NEXT: BBMMMMM.
; CHECK-NEXT: B.......

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

; Shader type 9, language 15.
@__kstr_gShaderLang = constant <4 x i32> <i32 9, i32 15, i32 0, i32 0>
; Three control points, triangular patches.
@__kstr_DSMetaInfo = constant <2 x i32> <i32 3, i32 2>
@where = external constant <2 x float>
@primitive = external constant i32
@control_points = external constant i32
@patch_constants = external constant i32
@position = external global <4 x float>
@colour = external global <4 x float>

define void @main() {
  %u = call float @llvm.kgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @where, i32 0, i32 1)
  %v = call float @llvm.kgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @where, i32 1, i32 1)
  %id = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @primitive, i32 0, i32 1)
  %all = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @control_points, i32 0, i32 1)
  %offset = mul i32 %id, 48
  %patch = add i32 %all, %offset
  %p = inttoptr i32 %patch to <4 x float> addrspace(1)*
  %q = getelementptr <4 x float>, <4 x float> addrspace(1)* %p, i32 1
  %r = getelementptr <4 x float>, <4 x float> addrspace(1)* %p, i32 2
  %a = load <4 x float>, <4 x float> addrspace(1)* %p, align 4
  %b = load <4 x float>, <4 x float> addrspace(1)* %q, align 4
  %c = load <4 x float>, <4 x float> addrspace(1)* %r, align 4
  %ab = fsub <4 x float> %b, %a
  %ac = fsub <4 x float> %c, %a
  %u1 = insertelement <4 x float> undef, float %u, i32 0
  %u4 = shufflevector <4 x float> %u1, <4 x float> undef, <4 x i32> zeroinitializer
  %v1 = insertelement <4 x float> undef, float %v, i32 0
  %v4 = shufflevector <4 x float> %v1, <4 x float> undef, <4 x i32> zeroinitializer
  %abu = fmul <4 x float> %ab, %u4
  %acv = fmul <4 x float> %ac, %v4
  %way = fadd <4 x float> %abu, %acv
  %point = fadd <4 x float> %a, %way
  %position = shufflevector <4 x float> %point, <4 x float> <float 0.0, float 1.0, float undef, float undef>, <4 x i32> <i32 0, i32 1, i32 4, i32 5>
  call void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @position, <4 x float> %position, i32 0, i32 4)

  %constants = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @patch_constants, i32 0, i32 1)
  %constants.offset = shl i32 %id, 4
  %constants.place = add i32 %constants, %constants.offset
  %from = inttoptr i32 %constants.place to float addrspace(1)*
  %red = load float, float addrspace(1)* %from, align 4
  %rest = fsub float 1.0, %u
  %product = fmul float %u, %rest
  %green = fmul float %product, 4.0
  %c0 = insertelement <4 x float> <float undef, float undef, float 1.0, float 1.0>, float %red, i32 0
  %colour = insertelement <4 x float> %c0, float %green, i32 1
  call void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @colour, <4 x float> %colour, i32 0, i32 4)
  ret void
}

declare float @llvm.kgpu.global.fget.reg.f32.p0v2f32(<2 x float>*, i32, i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>*, <4 x float>, i32, i32)

!kgpu.symbols.input = !{!0, !1}
!kgpu.symbols.output = !{!2, !3}
!kgpu.symbols.const = !{!4, !5}
; Category 4: built-in inputs; 35 + 256 * 145, coordinates in the patch.
!0 = !{<2 x float>* @where, i32 4, i32 2, i64 0, i32 37155}
!1 = !{i32* @primitive, i32 4, i32 1, i64 4, i32 35844}
!2 = !{<4 x float>* @position, i32 5, i32 4, i64 0, i32 38948}
!3 = !{<4 x float>* @colour, i32 3, i32 4, i64 4, i32 36}
!4 = !{i32* @control_points, i32 1, i32 1, i64 4503599627370496, i32 41732}
!5 = !{i32* @patch_constants, i32 1, i32 1, i64 4503599627370497, i32 41988}
