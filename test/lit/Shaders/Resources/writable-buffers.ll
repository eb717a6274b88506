; Writable buffers in slots 0 and 1, which contain their indexes at first. Exchanges a
; value with 3 times itself, stores the sum of both, and replaces 0 by 7 with a
; compare-and-swap.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 7
; CHECK-NEXT: dst[1] = 4
; CHECK-NEXT: dst[63] = 252
; CHECK-NEXT: dst[64] = 256
; CHECK-NEXT: dst[127] = 508

define void @main() {
  %i = call i32 @item()
  ; Operands: attributes (2: a raw buffer), no base, slot, index.
  %word = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i)
  %bits = extractelement <1 x i32> %word, i32 0
  %x = bitcast i32 %bits to float
  %triple = fmul float %x, 3.000000e+00
  %triple.bits = bitcast float %triple to i32
  ; Operands: attributes, no base, slot, operation (5: exchange), index, values, no
  ; fences.
  %old.bits = call i32 @llvm.kgpu.atomic.op.uav.i32(i32 2, i32 -1, i32 1, i32 5, i32 %i, i32 %triple.bits, i32 0, i32 0)
  %old = bitcast i32 %old.bits to float
  %sum = fadd float %old, %triple
  %sum.bits = bitcast float %sum to i32
  %sum.word = insertelement <1 x i32> undef, i32 %sum.bits, i32 0
  call void @llvm.kgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 %i, <1 x i32> %sum.word)
  ; 6: compare-and-swap, from the second value, 0, to the first one, 7.
  %ignored = call i32 @llvm.kgpu.atomic.op.uav.i32(i32 2, i32 -1, i32 1, i32 6, i32 %i, i32 1088421888, i32 0, i32 0)
  ret void
}

declare <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32, i32, i32, i32)
declare void @llvm.kgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>)
declare i32 @llvm.kgpu.atomic.op.uav.i32(i32, i32, i32, i32, i32, i32, i32, i32)
