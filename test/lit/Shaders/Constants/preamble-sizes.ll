; The size of a texture is uniform, so the preamble queries it. If the driver requests
; an early preamble, the first wave does: dst[i] = i + 10 * width + height.
; RUN: %compute %s | FileCheck %s
; RUN: %compute --set=35=1 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE
; CODE:     getsize
; CODE:     shpe
; CODE-NOT: getsize
; CODE:     end

; CHECK:      dst[0] = 22
; CHECK-NEXT: dst[1] = 23
; CHECK-NEXT: dst[63] = 85
; CHECK-NEXT: dst[64] = 86
; CHECK-NEXT: dst[127] = 149

define void @main() {
  %i = call i32 @item()
  ; Operands: attributes, no base, texture 0, level 0.
  %size = call <2 x i32> @llvm.kgpu.texture.getsize.v2i32(i32 0, i32 -1, i32 0, i32 0)
  %width = extractelement <2 x i32> %size, i32 0
  %height = extractelement <2 x i32> %size, i32 1
  %ten = mul i32 %width, 10
  %sum = add i32 %ten, %height
  %all = add i32 %sum, %i
  %x = uitofp i32 %all to float
  call void @result(float %x)
  ret void
}
declare <2 x i32> @llvm.kgpu.texture.getsize.v2i32(i32, i32, i32, i32)
