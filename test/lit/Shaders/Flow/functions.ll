; A compute shader with a function, a switch, 64-bit integers, half precision and
; an atomic operation on local memory; its main function is not the first one.
; dst[i] = i * (scale + i % 4) + 1
; RUN: run-shader %s | FileCheck %s
; RUN: run-shader --chip=0x06010000 %s | FileCheck %s
; RUN: run-shader --chip=0x07020000 %s | FileCheck %s

; CHECK:      dst[0] = 1
; CHECK-NEXT: dst[1] = 5
; CHECK-NEXT: dst[63] = 379
; CHECK-NEXT: dst[64] = 193
; CHECK-NEXT: dst[127] = 763

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@dst = external constant i32
@scale = external constant float
@counter = internal addrspace(3) global i32 undef

define internal float @factor(i32 %n, float %scale) noinline {
entry:
  switch i32 %n, label %end [
    i32 1, label %one
    i32 2, label %two
    i32 3, label %three
  ]
one:
  br label %end
two:
  br label %end
three:
  br label %end
end:
  %more = phi float [ 0.0, %entry ], [ 1.0, %one ], [ 2.0, %two ], [ 3.0, %three ]
  %sum = fadd float %scale, %more
  ret float %sum
}

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %local = call i32 @llvm.opencl.get.local.id(i32 0)
  %first = shl i32 %group, 6
  %i = add i32 %first, %local

  ; The group counts its work-items: 64.
  store i32 0, i32 addrspace(3)* @counter
  call void @llvm.kstr.barrier(i32 1)
  %before = atomicrmw add i32 addrspace(3)* @counter, i32 1 seq_cst
  call void @llvm.kstr.barrier(i32 1)
  %count = load i32, i32 addrspace(3)* @counter
  %one = lshr i32 %count, 6

  %k = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %narrow = fptrunc float %k to half
  %k2 = fpext half %narrow to float
  %n = and i32 %i, 3
  %f = call float @factor(i32 %n, float %k2)
  %wide = zext i32 %i to i64
  %high = mul i64 %wide, 4294967296
  %back = lshr i64 %high, 32
  %i2 = trunc i64 %back to i32
  %x = uitofp i32 %i2 to float
  %y = fmul float %x, %f
  %add = uitofp i32 %one to float
  %z = fadd float %y, %add

  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %dp = inttoptr i32 %d to float addrspace(1)*
  %to = getelementptr float, float addrspace(1)* %dp, i32 %i
  store float %z, float addrspace(1)* %to, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.group.id(i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare float @llvm.kgpu.global.fget.reg.f32.p0f32(float*, i32, i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare void @llvm.kstr.barrier(i32)

; Constant components 0 and 1.
!kgpu.symbols.const = !{!0, !1}
!0 = !{i32* @dst, i32 1, i32 1, i64 4503599627370496, i32 4, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!1 = !{float* @scale, i32 1, i32 1, i64 4503599627370497, i32 8, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
