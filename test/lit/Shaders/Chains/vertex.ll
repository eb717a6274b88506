; Stores a vertex in local memory, and leaves two inputs in their registers for the next
; shader: the number of the vertex, and that of its primitive.
; RUN: run-shader --assembly %s | FileCheck %s
; CHECK:      stlw.f32 l[{{.*}}], {{.*}}, 4;
; CHECK-NEXT: chmask;
; CHECK-NEXT: chsh;

; An erratum requires NOPs after the end of a short vertex shader.
; RUN: run-shader --chip=0x06010000 --options=-verify-machineinstrs --assembly %s | FileCheck --check-prefixes=CHECK,PADDED %s
; PADDED-NEXT: nop;

; The model reports a next shader that reads them from other registers.
; RUN: sed 's/i64 4503599627370497/i64 4503599627370498/' %S/corners.ll > %t.ll
; RUN: not run-shader %s %t.ll 2>&1 | FileCheck --check-prefix=ELSEWHERE %s
; ELSEWHERE: reads primitive from r0.z, but vertex.ll has it in r0.y

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 0, i32 15, i32 0, i32 0>
@in_position = external constant <4 x float>
@in_uv = external constant <2 x float>
@header = external constant i32
@primitive = external constant i32

define void @main() {
  %x = call float @llvm.kgpu.global.fget.reg.f32.p0v4f32(<4 x float>* @in_position, i32 0, i32 1)
  %y = call float @llvm.kgpu.global.fget.reg.f32.p0v4f32(<4 x float>* @in_position, i32 1, i32 1)
  %u = call float @llvm.kgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @in_uv, i32 0, i32 1)
  %v = call float @llvm.kgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @in_uv, i32 1, i32 1)
  %half.y = fmul float %y, 5.000000e-01

  %h = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @header, i32 0, i32 1)
  %vertex = and i32 %h, 255
  %in.group = lshr i32 %h, 8
  %vertex.offset = shl i32 %vertex, 4
  %primitive.offset = mul i32 %in.group, 48
  %offset = add i32 %vertex.offset, %primitive.offset
  %to = inttoptr i32 %offset to <4 x float> addrspace(3)*
  %v0 = insertelement <4 x float> undef, float %x, i32 0
  %v1 = insertelement <4 x float> %v0, float %half.y, i32 1
  %v2 = insertelement <4 x float> %v1, float %u, i32 2
  %v3 = insertelement <4 x float> %v2, float %v, i32 3
  call void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)* %to, <4 x float> %v3)

  call void @llvm.kgpu.global.last.reg.use.p0i32(i32* @header)
  call void @llvm.kgpu.global.last.reg.use.p0i32(i32* @primitive)
  call void @llvm.kgpu.chmask()
  call void @llvm.kgpu.chsh()
  ret void
}

declare float @llvm.kgpu.global.fget.reg.f32.p0v4f32(<4 x float>*, i32, i32)
declare float @llvm.kgpu.global.fget.reg.f32.p0v2f32(<2 x float>*, i32, i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare void @llvm.kgpu.fstlw.p3v4f32.v4f32(<4 x float> addrspace(3)*, <4 x float>)
declare void @llvm.kgpu.global.last.reg.use.p0i32(i32*)
declare void @llvm.kgpu.chmask()
declare void @llvm.kgpu.chsh()

!kgpu.symbols.input = !{!0, !1, !2, !3}
!0 = !{<4 x float>* @in_position, i32 2, i32 4, i64 0, i32 36}
!1 = !{<2 x float>* @in_uv, i32 2, i32 2, i64 4, i32 35}
; Category 4: built-in inputs; 4 + 256 * 166 and 4 + 256 * 140. 2^52 + N assigns register N.
!2 = !{i32* @header, i32 4, i32 1, i64 4503599627370496, i32 42500}
!3 = !{i32* @primitive, i32 4, i32 1, i64 4503599627370497, i32 35844}
