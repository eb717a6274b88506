; The GPU has no 64-bit atomic nand, and some chips have no 64-bit atomic maximum: 5
; becomes ~(5 & 3) = -2, then 7. dst[i] = 5 + 10 * (-2 + 2) + 100 * 7.
; RUN: %compute %s | FileCheck %s

; It has no 32-bit nand, either.
; RUN: sed "/^;/d; s/i64/i32/g" %s > %t.ll
; RUN: %compute %t.ll | FileCheck %s

; CHECK:      dst[0] = 705
; CHECK-NEXT: dst[1] = 705
; CHECK:      dst[127] = 705

define void @main() {
  %i = call i32 @item()
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sp = inttoptr i32 %s to i64 addrspace(1)*
  %local = and i32 %i, 63
  %place = getelementptr i64, i64 addrspace(1)* %sp, i32 %local
  store volatile i64 5, i64 addrspace(1)* %place
  %five = atomicrmw nand i64 addrspace(1)* %place, i64 3 monotonic
  %negative = atomicrmw max i64 addrspace(1)* %place, i64 7 monotonic
  %seven = load volatile i64, i64 addrspace(1)* %place
  %none = add i64 %negative, 2
  %tens = mul i64 %none, 10
  %hundreds = mul i64 %seven, 100
  %low = add i64 %five, %tens
  %sum = add i64 %low, %hundreds
  %result = sitofp i64 %sum to float
  call void @result(float %result)
  ret void
}
