; A function reads the local ID from the register that the hardware writes, even if its
; caller has few registers for 12 products.
; RUN: run-shader --every-generation --head=%heads/compute.ll --registers=8 %s | FileCheck %s
; RUN: run-shader --every-generation --head=%heads/compute.ll --registers=8 -O=0 %s | FileCheck %s

; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 79
; CHECK-NEXT: dst[63] = 8883
; CHECK-NEXT: dst[64] = 4992
; CHECK-NEXT: dst[127] = 17907

define internal float @own(float %x) noinline {
  %l = call i32 @llvm.opencl.get.local.id(i32 0)
  %f = uitofp i32 %l to float
  %s = fmul float %f, %x
  ret float %s
}
define void @main() {
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %w0 = call float @source(i32 1)
  %m0 = fmul float %w0, %x
  %w1 = call float @source(i32 2)
  %m1 = fmul float %w1, %x
  %w2 = call float @source(i32 3)
  %m2 = fmul float %w2, %x
  %w3 = call float @source(i32 4)
  %m3 = fmul float %w3, %x
  %w4 = call float @source(i32 5)
  %m4 = fmul float %w4, %x
  %w5 = call float @source(i32 6)
  %m5 = fmul float %w5, %x
  %w6 = call float @source(i32 7)
  %m6 = fmul float %w6, %x
  %w7 = call float @source(i32 8)
  %m7 = fmul float %w7, %x
  %w8 = call float @source(i32 9)
  %m8 = fmul float %w8, %x
  %w9 = call float @source(i32 10)
  %m9 = fmul float %w9, %x
  %w10 = call float @source(i32 11)
  %m10 = fmul float %w10, %x
  %w11 = call float @source(i32 12)
  %m11 = fmul float %w11, %x
  %y = call float @own(float %x)
  %a0 = fadd float %y, %m0
  %a1 = fadd float %a0, %m1
  %a2 = fadd float %a1, %m2
  %a3 = fadd float %a2, %m3
  %a4 = fadd float %a3, %m4
  %a5 = fadd float %a4, %m5
  %a6 = fadd float %a5, %m6
  %a7 = fadd float %a6, %m7
  %a8 = fadd float %a7, %m8
  %a9 = fadd float %a8, %m9
  %a10 = fadd float %a9, %m10
  %a11 = fadd float %a10, %m11
  call void @result(float %a11)
  ret void
}
