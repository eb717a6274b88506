; A variable contains a double and the address of another variable, which has 64 bits
; with --64. dst[i] = 0.5 * 4 + 3.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 5
; CHECK-NEXT: dst[1] = 5

%item = type { float, double, float addrspace(1)* }
@three = internal addrspace(1) global float 3.0
@both = internal global %item { float 4.0, double 0.5, float addrspace(1)* @three }

define void @main() {
  %x = load double, double* getelementptr (%item, %item* @both, i32 0, i32 1)
  %four = load float, float* getelementptr (%item, %item* @both, i32 0, i32 0)
  %wide = fpext float %four to double
  %product = fmul double %x, %wide
  %two = fptrunc double %product to float
  %at = load float addrspace(1)*, float addrspace(1)** getelementptr (%item, %item* @both, i32 0, i32 2)
  %y = load float, float addrspace(1)* %at
  %sum = fadd float %two, %y
  call void @result(float %sum)
  ret void
}
