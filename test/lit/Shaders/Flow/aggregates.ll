; Functions that return structures and arrays: 64-bit integers, halves, vectors and
; pointers among the members. dst[i] = i % 4 + 40 + 3 + 2.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O0 %s | FileCheck %s

; CHECK:      dst[0] = 45
; CHECK-NEXT: dst[1] = 46
; CHECK-NEXT: dst[63] = 48
; CHECK-NEXT: dst[64] = 45
; CHECK-NEXT: dst[127] = 48

%inner = type { i64, <4 x i32> }
%outer = type { half, %inner, i32* }

define internal [3 x i32] @array(i32 %n) noinline {
  %a = insertvalue [3 x i32] undef, i32 %n, 0
  %b = insertvalue [3 x i32] %a, i32 40, 2
  ret [3 x i32] %b
}

define internal %outer @structure(i32* %p) noinline {
  %a = insertvalue %outer undef, half 3.0, 0
  %b = insertvalue %outer %a, i64 -4294967296, 1, 0
  %c = insertvalue %outer %b, <4 x i32> <i32 1, i32 2, i32 3, i32 4>, 1, 1
  %d = insertvalue %outer %c, i32* %p, 2
  ret %outer %d
}

define void @main() {
  %variable = alloca i32
  %i = call i32 @item()
  %n = and i32 %i, 3
  %array = call [3 x i32] @array(i32 %n)
  %x = extractvalue [3 x i32] %array, 0
  %forty = extractvalue [3 x i32] %array, 2
  %structure = call %outer @structure(i32* %variable)
  %three = extractvalue %outer %structure, 0
  %wide = extractvalue %outer %structure, 1, 0
  %vector = extractvalue %outer %structure, 1, 1
  %same = extractvalue %outer %structure, 2
  %high = ashr i64 %wide, 32
  %minus = trunc i64 %high to i32
  %last = extractelement <4 x i32> %vector, i32 2
  %two = add i32 %last, %minus
  store i32 %two, i32* %same
  %again = load volatile i32, i32* %variable
  %a = add i32 %x, %forty
  %b = add i32 %a, %again
  %c = uitofp i32 %b to float
  %d = fpext half %three to float
  %e = fadd float %c, %d
  call void @result(float %e)
  ret void
}
