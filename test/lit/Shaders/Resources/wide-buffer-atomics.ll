; 64-bit atomics on pairs of words in a writable buffer, which contains its indexes as
; floats. The first 16 pairs are exchanged with 1.
; The others are increased by 2^48 + 2^32 - 1, which needs a compare-and-swap loop.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 1.4013e-45
; CHECK-NEXT: dst[1] = 0
; CHECK-NEXT: dst[63] = 63.25
; CHECK:      dst[127] = 127.5

define void @main() {
  %i = call i32 @item()
  %pair = and i32 %i, 63
  %at = shl i32 %pair, 1
  %first = icmp ult i32 %i, 64
  br i1 %first, label %change, label %end

change:
  %exchanges = icmp ult i32 %i, 16
  br i1 %exchanges, label %exchange, label %add

exchange:
  ; Operands: attributes (66: a raw buffer of signed values), no base, slot, operation,
  ; index, values, no fences.
  %old = call i64 @llvm.kgpu.atomic64.op.uav.i64.i32(i32 66, i32 -1, i32 1, i32 5, i32 %at, i64 1, i64 0, i32 0)
  br label %end

add:
  %sum = call i64 @llvm.kgpu.atomic64.op.uav.i64.i32(i32 66, i32 -1, i32 1, i32 3, i32 %at, i64 281479271677951, i64 0, i32 0)
  br label %end

end:
  ret void
}

declare i64 @llvm.kgpu.atomic64.op.uav.i64.i32(i32, i32, i32, i32, i32, i64, i64, i32)
