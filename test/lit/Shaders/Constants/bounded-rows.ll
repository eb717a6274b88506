; A DirectX shader reads rows at variable indexes, from a range of two rows that its
; producer specifies. The preamble copies these rows to constant registers. Reads beyond
; them return zero instead of other constant registers: dst[i] = i < 2 ? 4 * i + 1 : 0.
; RUN: sed 's/i32 7, i32 15/i32 7, i32 11/' %heads/compute.ll > %t
; RUN: run-shader --head=%t --set=47=1 %s | FileCheck %s
; RUN: run-shader --head=%t --set=47=1 --trace %s | FileCheck %s --check-prefix=CODE --implicit-check-not="ldc "
; CODE: ldc.k
; The newest chips can check the bounds themselves:
; RUN: run-shader --chip=0x08010000 --head=%t --set=47=1 --set=53=1 --options=-verify-machineinstrs %s | FileCheck %s
; RUN: run-shader --chip=0x08010000 --head=%t --set=47=1 --set=53=1 --trace %s | FileCheck %s --check-prefix=BOUNDS --implicit-check-not="{{ldc |sel}}"
; BOUNDS: a0.x, {{.*}}, rows 8 to 11 |

; CHECK:      dst[0] = 1
; CHECK-NEXT: dst[1] = 5
; CHECK-NEXT: dst[63] = 0
; CHECK-NEXT: dst[64] = 0
; CHECK-NEXT: dst[127] = 0

define void @main() {
  %i = call i32 @item()
  %half = and i32 %i, 62
  %row = mul i32 %half, 4
  %odd = and i32 %i, 1
  %near = add i32 %row, %odd
  ; Such a large index that its byte offset wraps to one inside the range.
  %second = and i32 %i, 64
  %far = shl i32 %second, 24
  %at = add i32 %near, %far
  ; Operands: attributes, base, slot, row, first byte and end of the range.
  %words = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 %at, i32 0, i32 32)
  %x = extractelement <4 x float> %words, i32 1
  call void @result(float %x)
  ret void
}
declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
!llvm.module.flags = !{!0}
!0 = !{i32 1, !"is_kngc", i32 1}
