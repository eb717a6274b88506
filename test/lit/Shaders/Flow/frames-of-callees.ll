; The main function has no private memory, but its callees do: 400 and 1,200 bytes.
; dst[i] = i % 64 + 9
; RUN: run-shader %s | FileCheck %s
; RUN: run-shader --chip=0x06010000 %s | FileCheck %s
; RUN: run-shader --chip=0x07020000 %s | FileCheck %s

; The same as a DirectX 11 shader.
; RUN: sed 's/i32 7, i32 15/i32 7, i32 11/' %s > %t.ll
; RUN: run-shader %t.ll | FileCheck %s
; RUN: run-shader --chip=0x06010000 %t.ll | FileCheck %s
; RUN: run-shader --chip=0x07020000 %t.ll | FileCheck %s

; CHECK:      dst[0] = 9
; CHECK-NEXT: dst[1] = 10
; CHECK-NEXT: dst[63] = 72
; CHECK-NEXT: dst[64] = 9
; CHECK-NEXT: dst[127] = 72

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@dst = external constant i32

define internal i32 @small(i32 %n) noinline {
  %memory = alloca [100 x i32]
  %p = getelementptr [100 x i32], [100 x i32]* %memory, i32 0, i32 %n
  store volatile i32 %n, i32* %p
  %q = getelementptr [100 x i32], [100 x i32]* %memory, i32 0, i32 99
  store volatile i32 5, i32* %q
  %a = load volatile i32, i32* %p
  %b = load volatile i32, i32* %q
  %sum = add i32 %a, %b
  ret i32 %sum
}

define internal i32 @large(i32 %n) noinline {
  %memory = alloca [300 x i32]
  %p = getelementptr [300 x i32], [300 x i32]* %memory, i32 0, i32 %n
  store volatile i32 %n, i32* %p
  %q = getelementptr [300 x i32], [300 x i32]* %memory, i32 0, i32 299
  store volatile i32 4, i32* %q
  %a = call i32 @small(i32 %n)
  %b = load volatile i32, i32* %q
  %sum = add i32 %a, %b
  ret i32 %sum
}

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %local = call i32 @llvm.opencl.get.local.id(i32 0)
  %first = shl i32 %group, 6
  %i = add i32 %first, %local
  %n = call i32 @large(i32 %local)
  %x = uitofp i32 %n to float
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %dp = inttoptr i32 %d to float addrspace(1)*
  %to = getelementptr float, float addrspace(1)* %dp, i32 %i
  store float %x, float addrspace(1)* %to, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.group.id(i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)

!kgpu.symbols.const = !{!0}
!0 = !{i32* @dst, i32 1, i32 1, i64 4503599627370496, i32 4, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
