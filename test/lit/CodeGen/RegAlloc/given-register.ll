; The hardware passes a value in a register that a call may clobber, so it is copied first. The
; inline assembly in the callee may clobber any register.
; RUN: kclc-llc -verify-machineinstrs -S %s | FileCheck %s

; CHECK-LABEL: k:
; CHECK:       mov.f32f32 [[GROUP:r[0-9.xyzw]+]], ur3.w;
; CHECK:       call f;
; CHECK:       sad.s32 {{.*}}, c7.x, {{.*}}, [[GROUP]];

target datalayout = "e-p0:32:64-p1:64:64-p2:64:64-p3:32:32-p4:64:64-f16:16:16-f32:32:32-i64:64:64-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "k720v1_64"

@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

define internal i32 @f(i32 %x) {
  call void asm sideeffect "nop;", ""()
  %r = mul i32 %x, 7
  ret i32 %r
}

define spir_kernel void @k(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  %x = call i32 @f(i32 3)
  %n = call i32 @llvm.opencl.get.group.id(i32 0)
  %y = add i32 %x, %n
  store i32 %y, i32 addrspace(1)* %p
  ret void
}

declare i32 @llvm.opencl.get.group.id(i32)
