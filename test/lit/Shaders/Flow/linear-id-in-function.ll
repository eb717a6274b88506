; @fill uses many registers before @number reads the local linear ID, which the hardware
; has written to one of them: dst[i] = i + 7 * (i + ... + (i + 7)), with the index in
; the group as i.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O=0 %s | FileCheck %s

; With few registers, @number moves the ID to another register for the time of its call.
; That copy has to follow the one of the argument.
; RUN: %compute --registers=20 -O=0 %s | FileCheck %s

; Waves have as many lanes as the group has work-items, so the lane index comes from the
; same register.
; RUN: sed 's/opencl.get.local.linear.id/kgpu.get.fiber.id/' %s > %t.ll
; RUN: %compute %t.ll | FileCheck %s
; RUN: %compute -O=0 %t.ll | FileCheck %s

; CHECK:      dst[0] = 196
; CHECK-NEXT: dst[1] = 253
; CHECK-NEXT: dst[63] = 3787

define internal i32 @fill(i32 %i) noinline {
  %b = add i32 %i, 1
  %c = add i32 %i, 2
  %d = add i32 %i, 3
  %e = add i32 %i, 4
  %f = add i32 %i, 5
  %g = add i32 %i, 6
  %h = add i32 %i, 7
  %ab = add i32 %i, %b
  %cd = add i32 %c, %d
  %ef = add i32 %e, %f
  %gh = add i32 %g, %h
  %abcd = add i32 %ab, %cd
  %efgh = add i32 %ef, %gh
  %all = add i32 %abcd, %efgh
  %seven = mul i32 %all, 7
  ret i32 %seven
}
define internal i32 @none() noinline {
  %n = call i32 @llvm.opencl.get.local.linear.id()
  %none = lshr i32 %n, 16
  ret i32 %none
}
define internal i32 @number(i32 %x) noinline {
  %none = call i32 @none()
  %n = call i32 @llvm.opencl.get.local.linear.id()
  %sum = add i32 %x, %n
  %all = add i32 %sum, %none
  ret i32 %all
}
define void @main() {
  %item = call i32 @item()
  %i = and i32 %item, 63
  %x = call i32 @fill(i32 %i)
  %sum = call i32 @number(i32 %x)
  %f = uitofp i32 %sum to float
  call void @result(float %f)
  ret void
}
declare i32 @llvm.opencl.get.local.linear.id()
