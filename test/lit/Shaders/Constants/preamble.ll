; What all lanes compute alike from uniforms and from memory that nobody writes
; is computed once: dst[i] = i + sqrt(12 * 13).
; RUN: run-shader %s | FileCheck %s
; RUN: run-shader --chip=0x06010000 %s | FileCheck %s
; RUN: run-shader --chip=0x07020000 %s | FileCheck %s
; RUN: run-shader --trace %s | FileCheck %s --check-prefix=CODE

; CHECK:      dst[0] = 12.49
; CHECK-NEXT: dst[1] = 13.49
; CHECK-NEXT: dst[63] = 75.49
; CHECK-NEXT: dst[64] = 76.49
; CHECK-NEXT: dst[127] = 139.49

; CODE:     shps
; CODE:     sqrt
; CODE:     shpe
; CODE-NOT: {{ldg|sqrt}}
; CODE:     end

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@dst = external constant i32
@src = external constant i32

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %local = call i32 @llvm.opencl.get.local.id(i32 0)
  %first = shl i32 %group, 6
  %i = add i32 %first, %local
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sp = inttoptr i32 %s to i32 addrspace(1)*
  %v = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %sp, i32 16, i32 28, i32 16)
  %a = extractelement <4 x float> %v, i32 1
  %b = extractelement <4 x float> %v, i32 2
  %ab = fmul float %a, %b
  %root = call float @llvm.sqrt.f32(float %ab)
  %x = uitofp i32 %i to float
  %y = fadd float %x, %root
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %dp = inttoptr i32 %d to float addrspace(1)*
  %to = getelementptr float, float addrspace(1)* %dp, i32 %i
  store float %y, float addrspace(1)* %to, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.group.id(i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)*, i32, i32, i32)
declare float @llvm.sqrt.f32(float)

; Constant components 0 and 1.
!kgpu.symbols.const = !{!0, !1}
!0 = !{i32* @dst, i32 1, i32 1, i64 4503599627370496, i32 4, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!1 = !{i32* @src, i32 1, i32 1, i64 4503599627370497, i32 4, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
