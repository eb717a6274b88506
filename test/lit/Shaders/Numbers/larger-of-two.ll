; A comparison and a select between its operands become one instruction, unless the
; module has to preserve NaNs as the comparison does.
; dst[i] = |min(max(i, 20 - i), 30) - 25|
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=ONE
; RUN: cp %s %t.ll && echo '!spirv_preserve_nan = !{}' >> %t.ll
; RUN: %compute %t.ll | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %t.ll | FileCheck %s --check-prefix=THREE

; CHECK:      dst[0] = 5
; CHECK-NEXT: dst[1] = 6
; CHECK-NEXT: dst[63] = 5

; ONE-NOT: sel
; ONE: end
; THREE-COUNT-2: sel

define void @main() {
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %y = fsub float 20.0, %x
  %g = fcmp oge float %x, %y
  %a = select i1 %g, float %x, float %y
  %l = fcmp olt float %a, 30.0
  %b = select i1 %l, float %a, float 30.0
  %n = fsub float %b, 25.0
  %m = fsub float -0.0, %n
  %s = fcmp olt float %n, 0.0
  %c = select i1 %s, float %m, float %n
  call void @result(float %c)
  ret void
}
