; Vertex shaders on the oldest chip compute the ID of their lane by a scan, which needs the
; complete pipeline, also in the shortest shaders.
; RUN: run-shader --every-generation %s | FileCheck %s

; CHECK:      out[0] = 0
; CHECK-NEXT: out[1] = 1
; CHECK-NEXT: out[2] = 2

; Reading from another lane of the quad needs the ID, too.
; RUN: sed "/%%id =/d; s/uitofp i32 %%id to float/call float @llvm.kgpu.subgroup.fquadshuffle.f32(float %%in, i32 1)/" %s > %t.ll
; RUN: run-shader --every-generation %t.ll | FileCheck %s --check-prefix=QUAD
; QUAD:      out[0] = 0.9
; QUAD-NEXT: out[1] = 0.9
; QUAD-NEXT: out[2] = 0.9

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 0, i32 15, i32 0, i32 0>
@in = external constant float
@out = external global float

define void @main() {
  %in = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @in, i32 0, i32 1)
  %id = call i32 @llvm.kgpu.get.fiber.id()
  %x = uitofp i32 %id to float
  call void @llvm.kgpu.global.fset.reg.p0f32.f32(float* @out, float %x, i32 0, i32 1)
  ret void
}

declare float @llvm.kgpu.global.fget.reg.f32.p0f32(float*, i32, i32)
declare i32 @llvm.kgpu.get.fiber.id()
declare float @llvm.kgpu.subgroup.fquadshuffle.f32(float, i32)
declare void @llvm.kgpu.global.fset.reg.p0f32.f32(float*, float, i32, i32)

!kgpu.symbols.input = !{!0}
!kgpu.symbols.output = !{!1}
!0 = !{float* @in, i32 2, i32 1, i64 0, i32 8}
!1 = !{float* @out, i32 3, i32 1, i64 0, i32 8}
