; Replaces functions that correspond to an intrinsic, even if they have a body.
; RUN: kclc-opt -run=kgpu-auto-intrinsics %s | FileCheck %s
; RUN: kclc-opt -run=kgpu-auto-intrinsics -no-emit-cl-intrinsic %s | FileCheck %s --check-prefix=OFF

target datalayout = "e-p0:32:64-p1:64:64-p2:64:64-p3:32:32-p4:64:64-f16:16:16-f32:32:32-i64:64:64-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "k720v1_64"

; CHECK:      define float @_Z5__rcpf(float %x) #[[INLINE:.*]] {
; CHECK-NEXT: entry:
; CHECK-NEXT:   [[R:%.*]] = call float @llvm.kgpu.rcp.f32(float %x)
; CHECK-NEXT:   ret float [[R]]
; OFF: fdiv float 1.0
define float @_Z5__rcpf(float %x) {
  %r = fdiv float 1.0, %x
  ret float %r
}

; CHECK:      define linkonce i64 @__HW_get_global_id(i32 %0) {
; CHECK:        [[I:%.*]] = call i32 @llvm.opencl.get.global.id(i32 %0)
; CHECK-NEXT:   [[W:%.*]] = zext i32 [[I]] to i64
; CHECK-NEXT:   ret i64 [[W]]
declare i64 @__HW_get_global_id(i32)

; This function has the name of an intrinsic, but another type.
; CHECK: declare i64 @_Z5__rcpl(i64)
declare i64 @_Z5__rcpl(i64)

; CHECK-LABEL: @f(
; CHECK: call i32 @llvm.kgpu.usub.shr.i32(i32 %a, i32 %b)
; OFF:   call i32 @_Z4hsubjj(i32 %a, i32 %b)
define i64 @f(i32 %a, i32 %b) {
  %h = call i32 @_Z4hsubjj(i32 %a, i32 %b)
  %i = call i64 @__HW_get_global_id(i32 %h)
  %r = call i64 @_Z5__rcpl(i64 %i)
  ret i64 %r
}
declare i32 @_Z4hsubjj(i32, i32)

; CHECK: attributes #[[INLINE]] = { alwaysinline }
