; Bit fields in vectors of i32 and of i64: (5 << 1) | (i & ~14), then the same field
; extracted from an i64 that contains it 40 bits higher.
; dst[i] = ((5 << 1) | (i & ~14)) + 5
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --every-generation -O0 --head=%heads/compute.ll %s | FileCheck %s
; CHECK:      dst[0] = 15
; CHECK-NEXT: dst[1] = 16
; CHECK-NEXT: dst[63] = 64
; CHECK-NEXT: dst[64] = 79
; CHECK-NEXT: dst[127] = 128

define void @main() {
  %i = call i32 @item()
  %numbers = insertelement <2 x i32> <i32 7, i32 undef>, i32 %i, i32 1
  %changed = call <2 x i32> @llvm.kgpu.bfi.v2i32(<2 x i32> <i32 1, i32 3>, <2 x i32> <i32 0, i32 1>, <2 x i32> <i32 0, i32 5>, <2 x i32> %numbers)
  %long = zext <2 x i32> %changed to <2 x i64>
  %moved = call <2 x i64> @llvm.kgpu.bfi.v2i64(<2 x i64> <i64 8, i64 8>, <2 x i64> <i64 40, i64 40>, <2 x i64> %long, <2 x i64> zeroinitializer)
  %fields = call <2 x i64> @llvm.kgpu.ubfe.v2i64(<2 x i64> <i64 1, i64 3>, <2 x i64> <i64 40, i64 41>, <2 x i64> %moved)
  %a = extractelement <2 x i32> %changed, i32 1
  %field = extractelement <2 x i64> %fields, i32 1
  %b = trunc i64 %field to i32
  %sum = add i32 %a, %b
  %f = uitofp i32 %sum to float
  call void @result(float %f)
  ret void
}
declare <2 x i32> @llvm.kgpu.bfi.v2i32(<2 x i32>, <2 x i32>, <2 x i32>, <2 x i32>)
declare <2 x i64> @llvm.kgpu.bfi.v2i64(<2 x i64>, <2 x i64>, <2 x i64>, <2 x i64>)
declare <2 x i64> @llvm.kgpu.ubfe.v2i64(<2 x i64>, <2 x i64>, <2 x i64>)
