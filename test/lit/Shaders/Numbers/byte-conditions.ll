; Selects on a byte that is zero or negative, and ctz, only depend on its 8 bits,
; whatever the rest of the register contains: here i, above 0 and -1.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 327
; CHECK-NEXT: dst[1] = 327
; CHECK-NEXT: dst[63] = 327

define void @main() {
  %i = call i32 @item()
  %s = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %three = fptosi float %s to i32
  %eight = add i32 %three, 5
  %above = shl i32 %i, %eight
  %all = or i32 %above, 255
  %zero = trunc i32 %above to i8
  %minus.one = trunc i32 %all to i8
  %a = call i8 @llvm.kgpu.iselx.i8(i8 %zero, i8 1, i8 2, i32 0)
  %b = call i8 @llvm.kgpu.iselge.i8(i8 %minus.one, i8 10, i8 20)
  %c = call i8 @llvm.kgpu.iselgt.i8(i8 %minus.one, i8 25, i8 50)
  %ab = add i8 %a, %b
  %abc = add i8 %ab, %c
  %d = call i8 @llvm.kgpu.ctz.i8(i8 %zero)
  %few = zext i8 %abc to i32
  %ones = zext i8 %d to i32
  %sum = add i32 %few, %ones
  %x = uitofp i32 %sum to float
  call void @result(float %x)
  ret void
}

declare i8 @llvm.kgpu.ctz.i8(i8)
declare i8 @llvm.kgpu.iselx.i8(i8, i8, i8, i32)
declare i8 @llvm.kgpu.iselge.i8(i8, i8, i8)
declare i8 @llvm.kgpu.iselgt.i8(i8, i8, i8)
