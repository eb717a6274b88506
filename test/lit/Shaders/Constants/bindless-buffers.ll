; A bindless constant buffer: at base 3, index 2, it contains src from element 16 on.
; dst[i] = 20 + 21 * i, with values from its row 1.
; RUN: %compute %s | FileCheck %s
; RUN: %compute --set=47=1 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --set=47=1 --trace %s | FileCheck %s --check-prefix=COPY --implicit-check-not="ldc "
; COPY: ldc.k

; CHECK:      dst[0] = 20
; CHECK-NEXT: dst[1] = 41
; CHECK-NEXT: dst[63] = 1343
; CHECK-NEXT: dst[64] = 1364
; CHECK-NEXT: dst[127] = 2687

define void @main() {
  %i = call i32 @item()
  %x = uitofp i32 %i to float
  ; Operands: attributes (bindless), base, index, row, no range.
  %row = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 1, i32 3, i32 2, i32 1, i32 0, i32 0)
  %a = extractelement <4 x float> %row, i32 0
  %b = extractelement <4 x float> %row, i32 1
  %bx = fmul float %b, %x
  %y = fadd float %a, %bx
  call void @result(float %y)
  ret void
}
declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
!kgpu.bindless.cb = !{}
