; The producer of the module has marked a row as uniform:
; dst[i] = src[4 * group + 1] * i + src[4 * group + 2].
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE
; CODE: ldc.u32 ur

; CHECK:      dst[0] = 2
; CHECK-NEXT: dst[1] = 3
; CHECK-NEXT: dst[63] = 65
; CHECK-NEXT: dst[64] = 326
; CHECK-NEXT: dst[127] = 641

define void @main() {
  %i = call i32 @item()
  %x = uitofp i32 %i to float
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  ; Operands: attributes, no base, slot 0, row, no range.
  %row = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 %group, i32 0, i32 0), !uniform.load !0
  %a = extractelement <4 x float> %row, i32 1
  %b = extractelement <4 x float> %row, i32 2
  %ax = fmul float %a, %x
  %y = fadd float %ax, %b
  call void @result(float %y)
  ret void
}
declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
!0 = !{i32 0}
