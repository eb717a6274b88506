; A table that is too large for constant registers: newer shaders load it from a
; constant buffer that is part of the program. dst[i] = 7 * i + 3.
; RUN: sed 's/i32 7, i32 15/i32 7, i32 11/' %heads/compute.ll > %t.head.ll
; RUN: python3 -c "print('@table = addrspace(2) constant [1200 x i32] [' + ', '.join('i32 ' + str(7 * k + 3) for k in range(1200)) + ']')" >> %t.head.ll
; RUN: run-shader --head=%t.head.ll %s | FileCheck %s
; RUN: run-shader --head=%t.head.ll --chip=0x06010000 %s | FileCheck %s
; RUN: run-shader --head=%t.head.ll --trace %s | FileCheck %s --check-prefix=CODE --implicit-check-not=stp
; RUN: sed 's/i32 7, i32 11/i32 7, i32 15/' %t.head.ll > %t.gles.ll
; RUN: run-shader --every-generation --head=%t.gles.ll %s | FileCheck %s
; RUN: run-shader --head=%t.gles.ll --trace %s | FileCheck %s --check-prefix=CODE --implicit-check-not=stp
; CODE: ldc

; CHECK:      dst[0] = 3
; CHECK-NEXT: dst[1] = 10
; CHECK-NEXT: dst[63] = 444
; CHECK-NEXT: dst[64] = 451
; CHECK-NEXT: dst[127] = 892

define void @main() {
  %i = call i32 @item()
  %element = getelementptr [1200 x i32], [1200 x i32] addrspace(2)* @table, i32 0, i32 %i
  %x = load i32, i32 addrspace(2)* %element, align 4
  %y = uitofp i32 %x to float
  call void @result(float %y)
  ret void
}
