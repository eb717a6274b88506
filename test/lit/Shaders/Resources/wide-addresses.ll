; Buffers above 4 GB, each of them across a multiple of 4 GB, so that all 64 bits of an
; address matter. The preamble copies src[0 .. 3];
; dst[i] = src[i] + src[i ^ 64] + 100 * src[3].
; RUN: run-shader --chip=0x06010000 %s | FileCheck %s
; RUN: run-shader --chip=0x07020000 %s | FileCheck %s
; RUN: run-shader %s | FileCheck %s
; RUN: run-shader -O0 %s | FileCheck %s

; The accesses compute their addresses themselves.
; RUN: run-shader --assembly %s | FileCheck %s --check-prefix=CODE
; CODE-COUNT-2: ldg.a.f32
; CODE:         stg.a.f32

; CHECK:      dst[0] = 364
; CHECK-NEXT: dst[1] = 366
; CHECK-NEXT: dst[63] = 490
; CHECK-NEXT: dst[64] = 364
; CHECK-NEXT: dst[127] = 490

target datalayout = "e-p:64:64-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu_64"

@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@src = external constant <2 x i32>
@dst = external constant <2 x i32>

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %local = call i32 @llvm.opencl.get.local.id(i32 0)
  %first = shl i32 %group, 6
  %i = add i32 %first, %local
  %src = call i64 @address(<2 x i32>* @src)
  %dst = call i64 @address(<2 x i32>* @dst)
  %row = inttoptr i64 %src to i32 addrspace(1)*
  %shared = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %row, i32 0, i32 0, i32 16)
  %three = extractelement <4 x float> %shared, i32 3
  %from = inttoptr i64 %src to float addrspace(1)*
  %index = zext i32 %i to i64
  %here = getelementptr float, float addrspace(1)* %from, i64 %index
  %x = load float, float addrspace(1)* %here, align 4
  %other = xor i32 %i, 64
  %bytes = shl i32 %other, 2
  ; Only 32-bit indexes can be folded into the access; the other one is 0.
  %short = trunc i32 %bytes to i16
  %distance = zext i16 %short to i64
  %sum = add i64 %src, %distance
  %near = inttoptr i64 %sum to float addrspace(1)*
  %zero = lshr i32 %i, 7
  %nothing = zext i32 %zero to i64
  %there = getelementptr float, float addrspace(1)* %near, i64 %nothing
  %y = load float, float addrspace(1)* %there, align 4
  %xy = fadd float %x, %y
  %z = call float @llvm.kgpu.mad.f32(float %three, float 100.0, float %xy)
  %to = inttoptr i64 %dst to float addrspace(1)*
  %place = getelementptr float, float addrspace(1)* %to, i64 %index
  store float %z, float addrspace(1)* %place, align 4
  ret void
}

define internal i64 @address(<2 x i32>* %uniform) alwaysinline {
  %low = call i32 @llvm.kgpu.global.iget.reg.i32.p0v2i32(<2 x i32>* %uniform, i32 0, i32 1)
  %high = call i32 @llvm.kgpu.global.iget.reg.i32.p0v2i32(<2 x i32>* %uniform, i32 1, i32 1)
  %a = zext i32 %low to i64
  %b = zext i32 %high to i64
  %c = shl i64 %b, 32
  %d = or i64 %a, %c
  ret i64 %d
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.group.id(i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0v2i32(<2 x i32>*, i32, i32)
declare <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)*, i32, i32, i32)
declare float @llvm.kgpu.mad.f32(float, float, float)

; Uniforms of two components each.
!kgpu.symbols.const = !{!0, !1}
!0 = !{<2 x i32>* @src, i32 1, i32 2, i64 4503599627370496, i32 4}
!1 = !{<2 x i32>* @dst, i32 1, i32 2, i64 4503599627370498, i32 8}
