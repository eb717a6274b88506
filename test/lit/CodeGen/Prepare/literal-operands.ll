; Large literals are read from constant registers, once per block. Small ones are immediates, and
; multiplications keep theirs. The first pass determines which constant registers are free.
; RUN: kclc-llc -run-pass=KGPULiteralLowering,kgpu-literal-operands %s | FileCheck %s
target triple = "kgpu"

; CHECK:      @literal = internal addrspace(2) constant i32 100000
; CHECK:      %[[READ:.*]] = call i32 @llvm.kgpu.global.iget.reg{{.*}}@literal, i32 0, i32 1)
; CHECK-NEXT: %a = add i32 %x, %[[READ]]
; CHECK-NEXT: %b = xor i32 %a, %[[READ]]
; CHECK-NEXT: %c = add i32 %b, 100
; CHECK-NEXT: %d = mul i32 %c, 100000
define i32 @f(i32 %x) {
  %a = add i32 %x, 100000
  %b = xor i32 %a, 100000
  %c = add i32 %b, 100
  %d = mul i32 %c, 100000
  ret i32 %d
}
