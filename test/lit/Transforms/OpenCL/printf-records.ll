; "%s" stores a number in its own size, for which the record has space.
; RUN: kclc-opt -run=kgpu-printf-lowering %s | FileCheck %s
target datalayout = "e-p:32:32-p1:64:64"
target triple = "kgpu_64"

@text = private addrspace(2) constant [3 x i8] c"%s\00"
declare i32 @llvm.kgpu.printf(...)

; CHECK-LABEL: @f(
; CHECK: @_printf_acquire_buffer({{.*}}, i32 8)
; CHECK: @_printf_acquire_buffer({{.*}}, i32 132)
; CHECK: @_printf_acquire_buffer({{.*}}, i32 260)
define void @f(i32 %x, <16 x i64> %v, i8 addrspace(1)* %p) {
  %format = getelementptr [3 x i8], [3 x i8] addrspace(2)* @text, i32 0, i32 0
  call i32 (...) @llvm.kgpu.printf(i8 addrspace(2)* %format, i32 %x)
  call i32 (...) @llvm.kgpu.printf(i8 addrspace(2)* %format, <16 x i64> %v)
  call i32 (...) @llvm.kgpu.printf(i8 addrspace(2)* %format, i8 addrspace(1)* %p)
  ret void
}
