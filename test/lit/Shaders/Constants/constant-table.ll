; A table goes into constant registers behind the uniforms:
; dst[i] = table[i % 4] + scale.
; RUN: run-shader %s | FileCheck %s
; RUN: run-shader --chip=0x06010000 %s | FileCheck %s
; RUN: run-shader --chip=0x07020000 %s | FileCheck %s

; CHECK:      dst[0] = 13
; CHECK-NEXT: dst[1] = 23
; CHECK-NEXT: dst[63] = 43
; CHECK-NEXT: dst[64] = 13
; CHECK-NEXT: dst[127] = 43

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@dst = external constant i32
@scale = external constant float
@table = addrspace(2) constant [4 x float] [float 10.0, float 20.0, float 30.0, float 40.0], align 4

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %local = call i32 @llvm.opencl.get.local.id(i32 0)
  %first = shl i32 %group, 6
  %i = add i32 %first, %local
  %n = and i32 %i, 3
  %element = getelementptr [4 x float], [4 x float] addrspace(2)* @table, i32 0, i32 %n
  %x = load float, float addrspace(2)* %element, align 4
  %k = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %y = fadd float %x, %k
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %dp = inttoptr i32 %d to float addrspace(1)*
  %to = getelementptr float, float addrspace(1)* %dp, i32 %i
  store float %y, float addrspace(1)* %to, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.group.id(i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare float @llvm.kgpu.global.fget.reg.f32.p0f32(float*, i32, i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)

; Constant components 0 and 1.
!kgpu.symbols.const = !{!0, !1}
!0 = !{i32* @dst, i32 1, i32 1, i64 4503599627370496, i32 4, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!1 = !{float* @scale, i32 1, i32 1, i64 4503599627370497, i32 8, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
