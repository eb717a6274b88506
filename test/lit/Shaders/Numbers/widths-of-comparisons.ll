; Comparisons whose results are wider or narrower than their operands: the first two
; return -1 if i >= 64, the last two 1.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 0
; CHECK:      dst[63] = 0
; CHECK-NEXT: dst[64] = -99
; CHECK-NEXT: dst[127] = -99

define void @main() {
  %i = call i32 @item()
  %x = uitofp i32 %i to float
  %h = fptrunc float %x to half
  %s = trunc i32 %i to i16
  %a = call i32 @llvm.kgpu.fcmpx.i32.f16(half %h, half 64.0, i32 3, i32 0)
  %b = call i16 @llvm.kgpu.icmpx.i16.i32(i32 %i, i32 63, i32 34, i32 0)
  %c = call i32 @llvm.kgpu.icmpx.i32.i16(i16 %s, i16 64, i32 35, i32 1)
  %d = call i16 @llvm.kgpu.fcmpx.i16.f32(float %x, float 63.0, i32 2, i32 1)
  %b1 = sext i16 %b to i32
  %d1 = sext i16 %d to i32
  %minus = add i32 %a, %b1
  %plus = mul i32 %c, %d1
  %many = mul i32 %minus, 50
  %r = add i32 %many, %plus
  %f = sitofp i32 %r to float
  call void @result(float %f)
  ret void
}

declare i32 @llvm.kgpu.fcmpx.i32.f16(half, half, i32, i32)
declare i16 @llvm.kgpu.icmpx.i16.i32(i32, i32, i32, i32)
declare i32 @llvm.kgpu.icmpx.i32.i16(i16, i16, i32, i32)
declare i16 @llvm.kgpu.fcmpx.i16.f32(float, float, i32, i32)
