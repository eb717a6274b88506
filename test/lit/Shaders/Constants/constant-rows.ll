; The mask of a variable row index limits the read to four rows, which the driver copies
; to constant registers: no load is left.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE

; CHECK:      dst[0] = 1
; CHECK-NEXT: dst[1] = 5
; CHECK-NEXT: dst[63] = 13
; CHECK-NEXT: dst[64] = 1
; CHECK-NEXT: dst[127] = 13

; CODE-NOT: ldc
; CODE:     stg

define void @main() {
  %i = call i32 @item()
  %row = and i32 %i, 3
  ; Operands: attributes, no base, slot, row, first and last byte.
  %v = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 %row, i32 0, i32 4096)
  %x = extractelement <4 x float> %v, i32 1
  call void @result(float %x)
  ret void
}

declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)

!kgpu_no_base_pointers = !{}
