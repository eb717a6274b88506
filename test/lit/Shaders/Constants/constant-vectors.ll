; Constant vectors with a variable index are tables, too:
; dst[i] = long[i % 70] + halves[i % 16].
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O=0 %s | FileCheck %s

; On the stack.
; RUN: %compute --set=48=1 %s | FileCheck %s

; CHECK:      dst[0] = 4
; CHECK-NEXT: dst[1] = 16
; CHECK-NEXT: dst[63] = 42
; CHECK-NEXT: dst[64] = 38
; CHECK-NEXT: dst[127] = 46

define void @main() {
  %i = call i32 @item()
  %k = urem i32 %i, 70
  %x = extractelement <70 x float>
    <float 3.0, float 10.0, float 17.0, float 24.0, float 31.0, float 38.0, float 45.0,
    float 6.0, float 13.0, float 20.0, float 27.0, float 34.0, float 41.0, float 2.0,
    float 9.0, float 16.0, float 23.0, float 30.0, float 37.0, float 44.0, float 5.0,
    float 12.0, float 19.0, float 26.0, float 33.0, float 40.0, float 1.0, float 8.0,
    float 15.0, float 22.0, float 29.0, float 36.0, float 43.0, float 4.0, float 11.0,
    float 18.0, float 25.0, float 32.0, float 39.0, float 0.0, float 7.0, float 14.0,
    float 21.0, float 28.0, float 35.0, float 42.0, float 3.0, float 10.0, float 17.0,
    float 24.0, float 31.0, float 38.0, float 45.0, float 6.0, float 13.0, float 20.0,
    float 27.0, float 34.0, float 41.0, float 2.0, float 9.0, float 16.0, float 23.0,
    float 30.0, float 37.0, float 44.0, float 5.0, float 12.0, float 19.0, float 26.0>, i32 %k
  %n = and i32 %i, 15
  %h = extractelement <16 x half>
    <half 0xH3C00, half 0xH4600, half 0xH4980, half 0xH4C00, half 0xH4D40, half 0xH4E80,
    half 0xH4FC0, half 0xH4400, half 0xH4880, half 0xH4B00, half 0xH4CC0, half 0xH4E00,
    half 0xH4F40, half 0xH4000, half 0xH4700, half 0xH4A00>, i32 %n
  %y = fpext half %h to float
  %sum = fadd float %x, %y
  call void @result(float %sum)
  ret void
}
