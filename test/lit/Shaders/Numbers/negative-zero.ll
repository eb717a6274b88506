; -0.0 isn't less than 0, even if the flags ignore the signs of zeros.
; dst[i] = (-3 * (i & 7) >= 0 ? 50 : 80) + 5. The 5 is from a comparison of a value that
; can't be -0.0.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 55
; CHECK-NEXT: dst[1] = 85
; CHECK-NEXT: dst[63] = 85
; CHECK-NEXT: dst[64] = 55
; CHECK-NEXT: dst[127] = 85

define void @main() {
  %i = call i32 @item()
  %low = and i32 %i, 7
  %x = uitofp i32 %low to float
  %y = fmul nnan nsz float %x, -3.0
  %c = fcmp nnan nsz oge float %y, 0.0
  %r = select i1 %c, float 50.0, float 80.0
  %other = fcmp nnan nsz olt float %x, 0.0
  %s = select i1 %other, float 8.0, float 5.0
  %sum = fadd float %r, %s
  call void @result(float %sum)
  ret void
}
