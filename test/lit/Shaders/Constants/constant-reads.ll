; A compute shader reads numbers of a constant buffer and of memory that nobody
; writes: dst[i] = i % 16 + scale * (i % 16 + 8).
; RUN: run-shader %s | FileCheck %s
; RUN: run-shader --chip=0x06010000 %s | FileCheck %s
; RUN: run-shader --chip=0x07020000 %s | FileCheck %s

; The driver copies the buffer into constant registers, which know indexes.
; RUN: cat %s > %t.ll
; RUN: echo "!kgpu_no_base_pointers = !{}" >> %t.ll
; RUN: run-shader %t.ll | FileCheck %s
; RUN: run-shader --trace %t.ll | FileCheck %s --check-prefix=CODE
; CODE-NOT: ldc
; CODE:     c<a0 + 16>

; CHECK:      dst[0] = 24
; CHECK-NEXT: dst[1] = 28
; CHECK-NEXT: dst[63] = 84
; CHECK-NEXT: dst[64] = 24
; CHECK-NEXT: dst[127] = 84

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@dst = external constant i32
@src = external constant i32
@scale = external constant float

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %local = call i32 @llvm.opencl.get.local.id(i32 0)
  %first = shl i32 %group, 6
  %i = add i32 %first, %local
  %sb = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %k = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)

  ; Any of the first 16 numbers of constant buffer 0, which is src, too.
  %j = and i32 %i, 15
  %xv = call <1 x float> @llvm.kgpu.scalar.ldc.v1f32(i32 0, i32 -1, i32 0, i32 %j, i32 0, i32 64)
  %x = extractelement <1 x float> %xv, i32 0

  ; Number j + 8 of src: address, distance, start, size.
  %a = inttoptr i32 %sb to i32 addrspace(1)*
  %distance = shl i32 %j, 2
  %yv = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %a, i32 %distance, i32 28, i32 128)
  %y = extractelement <4 x float> %yv, i32 1
  %ys = fmul float %y, %k
  %r = fadd float %x, %ys

  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %dp = inttoptr i32 %d to float addrspace(1)*
  %to = getelementptr float, float addrspace(1)* %dp, i32 %i
  store float %r, float addrspace(1)* %to, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.group.id(i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare float @llvm.kgpu.global.fget.reg.f32.p0f32(float*, i32, i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)*, i32, i32, i32)
declare <1 x float> @llvm.kgpu.scalar.ldc.v1f32(i32, i32, i32, i32, i32, i32)

; Constant components 0 to 2.
!kgpu.symbols.const = !{!0, !1, !2}
!0 = !{i32* @dst, i32 1, i32 1, i64 4503599627370496, i32 4, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!1 = !{float* @scale, i32 1, i32 1, i64 4503599627370497, i32 8, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!2 = !{i32* @src, i32 1, i32 1, i64 4503599627370498, i32 4, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}

