; Dot products of bytes, (i, i, i, i) * (1, 2, 3, 4). Without saturation, the sum may
; exceed 2^31, and some modes subtract the addend. dst[i] = 10 * i + (10 * i - 5)
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = -5
; CHECK-NEXT: dst[1] = 15
; CHECK-NEXT: dst[63] = 1255
; CHECK-NEXT: dst[64] = 1275
; CHECK-NEXT: dst[127] = 2535

define void @main() {
  %i = call i32 @item()
  %a = mul i32 %i, 16843009
  ; Unsigned, without saturation.
  %sum = call i32 @llvm.kgpu.dot.product.acc(i32 0, i32 %a, i32 67305985, i32 2147483600)
  %products = sub i32 %sum, 2147483600
  ; The second operand is signed, and the addend is subtracted.
  %less = call i32 @llvm.kgpu.dot.product.acc(i32 18, i32 %a, i32 67305985, i32 5)
  ; The same with saturation, unsigned and signed: 4 and -4.
  %unsigned = call i32 @llvm.kgpu.dot.product.acc(i32 24, i32 515, i32 259, i32 7)
  %signed = call i32 @llvm.kgpu.dot.product.acc(i32 28, i32 515, i32 259, i32 15)
  %zero = add i32 %unsigned, %signed
  %rest = add i32 %products, %zero
  %both = add i32 %rest, %less
  %r = sitofp i32 %both to float
  call void @result(float %r)
  ret void
}

declare i32 @llvm.kgpu.dot.product.acc(i32, i32, i32, i32)
