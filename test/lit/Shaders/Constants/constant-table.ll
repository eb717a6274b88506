; A table in constant registers, after the uniforms: dst[i] = table[i % 4] + scale.
; RUN: %compute %s | FileCheck %s

; It is on the stack if only the preamble could initialise constant registers.
; RUN: %compute --set=48=1 %s | FileCheck %s

; CHECK:      dst[0] = 13
; CHECK-NEXT: dst[1] = 23
; CHECK-NEXT: dst[63] = 43
; CHECK-NEXT: dst[64] = 13
; CHECK-NEXT: dst[127] = 43

@table = addrspace(2) constant [4 x float] [float 10.0, float 20.0, float 30.0, float 40.0], align 4

define void @main() {
  %i = call i32 @item()
  %n = and i32 %i, 3
  %element = getelementptr [4 x float], [4 x float] addrspace(2)* @table, i32 0, i32 %n
  %x = load float, float addrspace(2)* %element, align 4
  %k = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %y = fadd float %x, %k
  call void @result(float %y)
  ret void
}
