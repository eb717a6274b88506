; Constant buffers at a variable index in a table. One index is from another constant
; buffer, so that the preamble can copy the row; the other index depends on the
; work-item. At base 3, index 2 has src from element 16 on, and index 3 from element 32
; on.
; RUN: sed 's/i32 7, i32 15/i32 7, i32 11/' %heads/compute.ll > %t
; RUN: run-shader --every-generation --head=%t %s | FileCheck %s
; RUN: run-shader --every-generation --head=%t --set=47=1 %s | FileCheck %s
; RUN: run-shader --head=%t --set=47=1 --trace %s | FileCheck %s --check-prefix=COPY
; COPY: ldc.k
; COPY: shpe
; COPY: ldc.

; dst[i] = 20 + 1000 * (i odd ? 37 : 21)
; CHECK:      dst[0] = 21020
; CHECK-NEXT: dst[1] = 37020
; CHECK-NEXT: dst[63] = 37020
; CHECK-NEXT: dst[64] = 21020
; CHECK-NEXT: dst[127] = 37020

define void @main() {
  ; Operands: attributes, base, index, row, no range.
  %numbers = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 0, i32 0, i32 0)
  %two = extractelement <4 x float> %numbers, i32 2
  %known = fptosi float %two to i32
  %early = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 1, i32 3, i32 %known, i32 1, i32 0, i32 0)

  %i = call i32 @item()
  %odd = and i32 %i, 1
  %number = add i32 %odd, 2
  %late = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 1, i32 3, i32 %number, i32 1, i32 0, i32 0)

  %a = extractelement <4 x float> %early, i32 0
  %b = extractelement <4 x float> %late, i32 1
  %c = fmul float %b, 1000.0
  %y = fadd float %a, %c
  call void @result(float %y)
  ret void
}
declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
!kgpu.bindless.cb = !{}
