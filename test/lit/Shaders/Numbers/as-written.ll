; Code that the optimiser would simplify also has to compile as it is: a comparison of
; signed i1 (true is -1), a bitcast from i64 to i64, and a multiplication with overflow.
; dst[i] = (i & 1) + 2 * (i >= 32) + 4 * i.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O0 %s | FileCheck %s

; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 5
; CHECK-NEXT: dst[63] = 255
; CHECK-NEXT: dst[64] = 258
; CHECK-NEXT: dst[127] = 511

define void @main() {
  %i = call i32 @item()
  %odd = trunc i32 %i to i1
  %is.odd = icmp slt i1 %odd, false
  %one = zext i1 %is.odd to i32
  %part = lshr i32 %i, 1
  %product = call { i32, i1 } @llvm.smul.with.overflow.i32(i32 %part, i32 134217728)
  %left = extractvalue { i32, i1 } %product, 1
  %two = select i1 %left, i32 2, i32 0
  %wide = zext i32 %i to i64
  %same = bitcast i64 %wide to i64
  %high = shl i64 %same, 34
  %again = lshr i64 %high, 32
  %four = trunc i64 %again to i32
  %sum = add i32 %one, %two
  %all = add i32 %sum, %four
  %x = sitofp i32 %all to float
  call void @result(float %x)
  ret void
}

declare { i32, i1 } @llvm.smul.with.overflow.i32(i32, i32)
