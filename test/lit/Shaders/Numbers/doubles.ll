; A shader computes in double precision, which no GPU has: r of n = i + 1 is the
; sum of n / 3 * k - 0.1 for k = 1 to 4, halved if it is less than 30, plus the
; whole part of n * 1e10 / 7. Each work-item writes 16 of the result's bits.
; RUN: run-shader %s | FileCheck %s
; RUN: run-shader -O0 %s | FileCheck %s
; RUN: run-shader --chip=0x06010000 %s | FileCheck %s

; CHECK:      dst[0] = 56798
; CHECK-NEXT: dst[1] = 18820
; CHECK-NEXT: dst[63] = 16949
; CHECK-NEXT: dst[64] = 17476
; CHECK-NEXT: dst[127] = 16965

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@src = external constant i32
@dst = external constant i32
@scale = external constant float

define internal double @part(double %third, i32 %k) noinline {
  %factor = sitofp i32 %k to double
  %product = fmul double %third, %factor
  %rest = fsub double %product, 1.000000e-01
  ret double %rest
}

define void @main() {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %local = call i32 @llvm.opencl.get.local.id(i32 0)
  %first = shl i32 %group, 6
  %i = add i32 %first, %local
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %sp = inttoptr i32 %s to float addrspace(1)*
  %dp = inttoptr i32 %d to float addrspace(1)*
  %from = getelementptr float, float addrspace(1)* %sp, i32 %i
  %to = getelementptr float, float addrspace(1)* %dp, i32 %i
  %x = load float, float addrspace(1)* %from, align 4
  %wide = fpext float %x to double
  %n = fadd double %wide, 1.000000e+00
  %third = fdiv double %n, 3.000000e+00
  br label %loop

loop:
  %k = phi i32 [ 1, %entry ], [ %next, %loop ]
  %sum = phi double [ 0.000000e+00, %entry ], [ %more, %loop ]
  %part = call double @part(double %third, i32 %k)
  %more = fadd double %sum, %part
  %next = add i32 %k, 1
  %last = icmp eq i32 %next, 5
  br i1 %last, label %done, label %loop

done:
  %isSmall = fcmp olt double %more, 3.000000e+01
  %half = fmul double %more, 5.000000e-01
  %chosen = select i1 %isSmall, double %half, double %more
  %large = fmul double %n, 1.000000e+10
  %seventh = fdiv double %large, 7.000000e+00
  %whole = fptosi double %seventh to i64
  %back = sitofp i64 %whole to double
  %r = fadd double %chosen, %back
  %bits = bitcast double %r to i64
  %which = and i32 %i, 3
  %shift = shl i32 %which, 4
  %amount = zext i32 %shift to i64
  %moved = lshr i64 %bits, %amount
  %low = trunc i64 %moved to i32
  %word = and i32 %low, 65535
  %y = uitofp i32 %word to float
  store float %y, float addrspace(1)* %to, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.group.id(i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)

!kgpu.symbols.const = !{!0, !1, !2}
!0 = !{i32* @src, i32 1, i32 1, i64 4503599627370496, i32 4, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!1 = !{i32* @dst, i32 1, i32 1, i64 4503599627370497, i32 4, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!2 = !{float* @scale, i32 1, i32 1, i64 4503599627370498, i32 8, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
