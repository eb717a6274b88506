; Constant registers can't be addressed by byte, so the shader stores the table to the
; stack before it loads from it: dst[i] = table[i % 4] + scale.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 13
; CHECK-NEXT: dst[1] = 23
; CHECK-NEXT: dst[63] = 43
; CHECK-NEXT: dst[64] = 13
; CHECK-NEXT: dst[127] = 43

@table = internal constant [4 x i8] c"\0A\14\1E\28"

define void @main() {
  %i = call i32 @item()
  %n = and i32 %i, 3
  %element = getelementptr [4 x i8], [4 x i8]* @table, i32 0, i32 %n
  %byte = load i8, i8* %element
  %x = uitofp i8 %byte to float
  %k = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %y = fadd float %x, %k
  call void @result(float %y)
  ret void
}
