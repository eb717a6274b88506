; Multiply-adds of 16-bit integers, and of 32-bit integers with saturation.
; dst[i] = (h * i + 7, unsigned) - (h * i + 7, signed) + the low 12 bits of 2^31 - 648 +
; i * i. The 16-bit integer h = 1000 * i is negative from i = 33 on.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O0 %s | FileCheck %s

; CHECK:      dst[0] = 3448
; CHECK-NEXT: dst[1] = 3449
; CHECK-NEXT: dst[63] = 4.13286e+06
; CHECK-NEXT: dst[64] = 4.1984e+06
; CHECK-NEXT: dst[127] = 8.32717e+06

define void @main() {
  %i = call i32 @item()
  %limited = call i32 @llvm.kgpu.dp.imad.i32.i32(i32 %i, i32 %i, i32 2147483000, i1 true)
  %low = and i32 %limited, 4095
  %n = trunc i32 %i to i16
  %h = mul i16 %n, 1000
  %signed = call i32 @llvm.kgpu.dp.imad.i32.i16(i16 %h, i16 %n, i32 7, i1 false)
  %unsigned = call i32 @llvm.kgpu.dp.umad.i32.i16(i16 %h, i16 %n, i32 7, i1 true)
  %difference = sub i32 %unsigned, %signed
  %sum = add i32 %low, %difference
  %x = sitofp i32 %sum to float
  call void @result(float %x)
  ret void
}

declare i32 @llvm.kgpu.dp.imad.i32.i32(i32, i32, i32, i1)
declare i32 @llvm.kgpu.dp.imad.i32.i16(i16, i16, i32, i1)
declare i32 @llvm.kgpu.dp.umad.i32.i16(i16, i16, i32, i1)
