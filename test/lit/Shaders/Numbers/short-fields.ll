; Inserts a 3-bit field at bit 1 of a 16-bit integer that isn't constant:
; (5 << 1) | (i & ~14). The first operand is the width.
; RUN: %compute %s | FileCheck %s
; CHECK:      dst[0] = 10
; CHECK-NEXT: dst[1] = 11
; CHECK-NEXT: dst[63] = 59
; CHECK-NEXT: dst[64] = 74
; CHECK-NEXT: dst[127] = 123

define void @main() {
  %i = call i32 @item()
  %x = trunc i32 %i to i16
  %y = call i16 @llvm.kgpu.bfi.i16(i16 3, i16 1, i16 5, i16 %x)
  %f = uitofp i16 %y to float
  call void @result(float %f)
  ret void
}
declare i16 @llvm.kgpu.bfi.i16(i16, i16, i16, i16)
