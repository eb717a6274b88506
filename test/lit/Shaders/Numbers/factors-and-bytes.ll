; Bits that a function ignores don't change its result: those of a factor beyond 24
; bits, and those of a register beyond a byte. Chips that can't double a sum multiply.
; dst[i] = i + i + max(i, -56) + 2 * i + 2 * (i + 1) + (56 >> 3), where 2 * i is the
; upper half of a 64-bit sum.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --every-generation -O0 --head=%heads/compute.ll %s | FileCheck %s

; CHECK:      dst[0] = 9
; CHECK-NEXT: dst[1] = 16
; CHECK-NEXT: dst[63] = 450
; CHECK-NEXT: dst[64] = 457
; CHECK-NEXT: dst[127] = 898

define void @main() {
  %i = call i32 @item()
  %wide = or i32 %i, 83886080
  %low = call i32 @llvm.kgpu.umul24.i32(i32 %wide, i32 1)
  %sum = call i32 @llvm.kgpu.smad24.i32(i32 1, i32 %wide, i32 %low)
  %short = add i32 %i, 200
  %a = trunc i32 %short to i8
  %b = trunc i32 %wide to i8
  %least = sub i8 %a, %b
  %largest = call i8 @llvm.kgpu.imax.i8(i8 %least, i8 %b)
  %more = zext i8 %largest to i32
  %below = sub i8 %b, %a
  %shifted = call i8 @llvm.kgpu.shrg.i8.i8(i8 3, i8 %below, i8 0)
  %part = zext i8 %shifted to i32
  %parts = add i32 %more, %part
  %whole = add i32 %sum, %parts
  %wider = zext i32 %i to i64
  %upper = shl i64 %wider, 32
  %long = call i64 @llvm.kgpu.add64(i64 %upper, i64 %upper)
  %high = lshr i64 %long, 32
  %double = trunc i64 %high to i32
  %all = add i32 %whole, %double
  %x = sitofp i32 %all to float
  %n = call float @source(i32 %i)
  %twice = call float @llvm.kgpu.add.mul2(float %n, float 1.0)
  %half = fptrunc float %twice to half
  %y = fpext half %half to float
  %r = fadd float %x, %y
  call void @result(float %r)
  ret void
}

declare i32 @llvm.kgpu.umul24.i32(i32, i32)
declare i32 @llvm.kgpu.smad24.i32(i32, i32, i32)
declare i8 @llvm.kgpu.imax.i8(i8, i8)
declare i8 @llvm.kgpu.shrg.i8.i8(i8, i8, i8)
declare i64 @llvm.kgpu.add64(i64, i64)
declare float @llvm.kgpu.add.mul2(float, float)
