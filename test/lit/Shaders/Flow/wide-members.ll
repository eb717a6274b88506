; A function returns a structure with integers of more than 64 bits:
; dst[i] = 7 + 11 * i.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O0 %s | FileCheck %s

; CHECK:      dst[0] = 7
; CHECK-NEXT: dst[1] = 18
; CHECK-NEXT: dst[63] = 700

define internal { i96, i32, i128 } @wide(i32 %n) noinline {
  %n96 = zext i32 %n to i96
  %high = shl i96 %n96, 64
  %x = or i96 %high, 5
  %n128 = zext i32 %n to i128
  %top = shl i128 %n128, 96
  %a = insertvalue { i96, i32, i128 } undef, i96 %x, 0
  %b = insertvalue { i96, i32, i128 } %a, i32 7, 1
  %c = insertvalue { i96, i32, i128 } %b, i128 %top, 2
  ret { i96, i32, i128 } %c
}
define void @main() {
  %i = call i32 @item()
  %all = call { i96, i32, i128 } @wide(i32 %i)
  %w = extractvalue { i96, i32, i128 } %all, 0
  %s = extractvalue { i96, i32, i128 } %all, 1
  %v = extractvalue { i96, i32, i128 } %all, 2
  %wh = lshr i96 %w, 64
  %w32 = trunc i96 %wh to i32
  %vh = lshr i128 %v, 96
  %v32 = trunc i128 %vh to i32
  %t = mul i32 %w32, 10
  %u = add i32 %t, %s
  %r = add i32 %u, %v32
  %f = uitofp i32 %r to float
  call void @result(float %f)
  ret void
}
