; The driver's table of six floats becomes a constant buffer of full rows:
; dst[i] = table[4] + table[5].
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 110
; CHECK-NEXT: dst[1] = 110

define void @main() {
  %row = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 1, i32 0, i32 0)
  %x = extractelement <4 x float> %row, i32 0
  %y = extractelement <4 x float> %row, i32 1
  %sum = fadd float %x, %y
  call void @result(float %sum)
  ret void
}

declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)

!kgpu.constant.dcb.data = !{!0}
!0 = !{<6 x float> <float 10.0, float 20.0, float 30.0, float 40.0, float 50.0, float 60.0>}
