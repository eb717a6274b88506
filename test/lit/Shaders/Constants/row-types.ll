; A row of a constant buffer that is read as floats and as integers needs a single load.
; dst[i] = src[4 * i + 1] + its bits / 2 ^ 23.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE
; CODE:     ldc
; CODE-NOT: ldc
; CODE:     end

; CHECK:      dst[0] = 128
; CHECK-NEXT: dst[1] = 134.25

define void @main() {
  %i = call i32 @item()
  %floats = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 %i, i32 0, i32 4096)
  %words = call <4 x i32> @llvm.kgpu.ldc.v4i32(i32 0, i32 -1, i32 0, i32 %i, i32 0, i32 4096)
  %x = extractelement <4 x float> %floats, i32 1
  %bits = extractelement <4 x i32> %words, i32 1
  %float = sitofp i32 %bits to float
  %y = fmul float %float, 0x3E80000000000000
  %sum = fadd float %x, %y
  call void @result(float %sum)
  ret void
}
declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
declare <4 x i32> @llvm.kgpu.ldc.v4i32(i32, i32, i32, i32, i32, i32)
