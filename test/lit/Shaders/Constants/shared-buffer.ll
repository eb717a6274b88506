; Buffer 19 represents the constants that the shaders of a pipeline share, with
; shared[N] = N: dst[i] = shared[5] + shared[4 * (i & 3) + 8].
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O0 %s | FileCheck %s

; CHECK:      dst[0] = 13
; CHECK-NEXT: dst[1] = 17
; CHECK-NEXT: dst[63] = 25
; CHECK-NEXT: dst[64] = 13
; CHECK-NEXT: dst[127] = 25

define void @main() {
  %i = call i32 @item()
  %m = and i32 %i, 3
  %row = add i32 %m, 2
  ; Operands: attributes, no base, slot, row, range in bytes.
  %a = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 19, i32 1, i32 0, i32 0)
  %b = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 19, i32 %row, i32 32, i32 96)
  %x = extractelement <4 x float> %a, i32 1
  %y = extractelement <4 x float> %b, i32 0
  %sum = fadd float %x, %y
  call void @result(float %sum)
  ret void
}

declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)

!kgpu_no_base_pointers = !{}
!kgpu.enable.shared.constant = !{}
