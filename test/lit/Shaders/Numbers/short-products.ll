; Narrow multiply-adds, for which there are only 32-bit instructions:
; 10 * (1100 * i + 9, in 16 bits) + (5 - 3 * i and i * i + 1, in 8 bits)
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 96
; CHECK-NEXT: dst[1] = 11094
; CHECK-NEXT: dst[63] = 37932

define void @main() {
  %i = call i32 @item()
  %short = trunc i32 %i to i16
  %byte = trunc i32 %i to i8
  %large = call i16 @llvm.kgpu.umad24.i16(i16 %short, i16 1100, i16 9)
  ; The upper halves of 16-bit integers are 0.
  %upper = call i16 @llvm.kgpu.mmadsh.i16(i16 %large, i16 %short, i16 %large)
  %sum = call i16 @llvm.kgpu.umadsh.i16(i16 %short, i16 %large, i16 %upper)
  %signed = call i8 @llvm.kgpu.smad24.i8(i8 %byte, i8 -3, i8 5)
  %square = call i8 @llvm.kgpu.umad32.i8(i8 %byte, i8 %byte, i8 1)
  %a = zext i16 %sum to i32
  %b = sext i8 %signed to i32
  %c = zext i8 %square to i32
  %a1 = mul i32 %a, 10
  %ab = add i32 %a1, %b
  %abc = add i32 %ab, %c
  %f = sitofp i32 %abc to float
  call void @result(float %f)
  ret void
}

declare i16 @llvm.kgpu.umad24.i16(i16, i16, i16)
declare i16 @llvm.kgpu.mmadsh.i16(i16, i16, i16)
declare i16 @llvm.kgpu.umadsh.i16(i16, i16, i16)
declare i8 @llvm.kgpu.smad24.i8(i8, i8, i8)
declare i8 @llvm.kgpu.umad32.i8(i8, i8, i8)
