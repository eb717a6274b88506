; Saturation, bit reversal and the number of sign bits depend on the width of a byte,
; though its register is wider: 100 * (i + 120 + 100, saturated) + 10 * (the number of
; sign bits of i) + (i + 120, reversed)
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 12810
; CHECK-NEXT: dst[1] = 12928
; CHECK-NEXT: dst[63] = 2957

define void @main() {
  %i = call i32 @item()
  %small = trunc i32 %i to i8
  %byte = add i8 %small, 120
  %reversed = call i8 @llvm.kgpu.bfrev.i8(i8 %byte)
  %sum = call i8 @llvm.kgpu.iadd.sat.i8(i8 %byte, i8 100)
  ; Half of this sum is negative.
  %half = call i8 @llvm.kgpu.iadd.shr.i8(i8 %small, i8 -128)
  %chosen = call i8 @llvm.kgpu.iselge.i8(i8 %half, i8 100, i8 0)
  %signs = call i8 @llvm.kgpu.clzs.i8(i8 %small)
  %a = sext i8 %sum to i32
  %b = zext i8 %signs to i32
  %c = zext i8 %reversed to i32
  %a1 = mul i32 %a, 100
  %b1 = mul i32 %b, 10
  %ab = add i32 %a1, %b1
  %d = sext i8 %chosen to i32
  %cd = add i32 %c, %d
  %abc = add i32 %ab, %cd
  %f = sitofp i32 %abc to float
  call void @result(float %f)
  ret void
}

declare i8 @llvm.kgpu.bfrev.i8(i8)
declare i8 @llvm.kgpu.clzs.i8(i8)
declare i8 @llvm.kgpu.iadd.shr.i8(i8, i8)
declare i8 @llvm.kgpu.iselge.i8(i8, i8, i8)
declare i8 @llvm.kgpu.iadd.sat.i8(i8, i8)
