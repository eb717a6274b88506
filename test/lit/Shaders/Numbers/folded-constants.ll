; Constant folding returns the same as the chip. Both flush 2^-127 to 0, and saturate at
; the largest integer: dst[i] = 2^31 - 1 if the products are equal, too. That includes
; constant expressions, which are folded while the module is read.
; RUN: %compute %s | FileCheck %s
; CHECK:      dst[0] = 2.14748e+09
; CHECK-NEXT: dst[1] = 2.14748e+09
; CHECK-NEXT: dst[63] = 2.14748e+09
; CHECK-NEXT: dst[64] = 2.14748e+09
; CHECK-NEXT: dst[127] = 2.14748e+09

define void @main() {
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %one = call float @llvm.minnum.f32(float %x, float 0.0)
  %scale = fadd float %one, 0x3810000000000000
  %tiny = fmul float %scale, 0.5
  %product = fmul float %tiny, 0x47D0000000000000
  %known.tiny = fmul float 0x3810000000000000, 0.5
  %known.product = fmul float %known.tiny, 0x47D0000000000000
  %agree = fcmp oeq float %product, %known.product
  %huge = fadd float 1.0e10, 0.0
  %most = fptosi float %huge to i32
  %less = sub i32 %most, fptosi (float 0x4202A05F20000000 to i32)
  %same = add i32 %less, 2147483647
  %y = sitofp i32 %same to float
  %r = select i1 %agree, float %y, float 0.0
  call void @result(float %r)
  ret void
}
declare float @llvm.minnum.f32(float, float)
