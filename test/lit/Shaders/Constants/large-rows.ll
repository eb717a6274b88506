; Rows of a table that is too large for constant registers. The index is i - 1, plus 1,
; which is -1 + 1 for the first row. dst[i] = 28 * i + 17
; RUN: cp %heads/compute.ll %t.head.ll
; RUN: python3 -c "print('@table = addrspace(2) constant [300 x <4 x i32>] [' + ', '.join('<4 x i32> <' + ', '.join('i32 ' + str(28 * k + 7 * c + 3) for c in range(4)) + '>' for k in range(300)) + ']')" >> %t.head.ll
; RUN: run-shader --every-generation --head=%t.head.ll %s | FileCheck %s

; CHECK:      dst[0] = 17
; CHECK-NEXT: dst[1] = 45
; CHECK-NEXT: dst[63] = 1781
define void @main() {
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %y = fadd float %x, -1.0
  %before = fptosi float %y to i32
  %row = add nsw i32 %before, 1
  %p = getelementptr inbounds [300 x <4 x i32>], [300 x <4 x i32>] addrspace(2)* @table, i32 0, i32 %row, i32 2
  %n = load i32, i32 addrspace(2)* %p, align 4
  %result = uitofp i32 %n to float
  call void @result(float %result)
  ret void
}
