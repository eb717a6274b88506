; Constant offsets of an index into a buffer that the texture unit reads are immediates
; up to 255. Slot 1 is a list of its indexes: dst[i] = i + 3 + i + 60 + 100.
; RUN: run-shader --head=%heads/compute.ll %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --chip=0x07020000 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --assembly %s | FileCheck %s --check-prefix=CODE

; CHECK:      dst[0] = 163
; CHECK-NEXT: dst[1] = 165
; CHECK-NEXT: dst[63] = 289

; CODE-DAG: isam.offset3.
; CODE-DAG: isam.offset60.
; CODE-DAG: isam.offset100.

define void @main() {
  %item = call i32 @item()
  %i = and i32 %item, 63
  %i3 = add i32 %i, 3
  %i60 = add i32 %i, 60
  %a = call float @list(i32 %i3)
  %b = call float @list(i32 %i60)
  %c = call float @list(i32 100)
  %ab = fadd float %a, %b
  %abc = fadd float %ab, %c
  call void @result(float %abc)
  ret void
}

define internal float @list(i32 %i) alwaysinline {
  %x = call <4 x float> @llvm.kgpu.isample.v4f32.v2i32.i32.i32(i32 20, i32 -1, i32 -1, <2 x i32> <i32 1, i32 0>, i32 0, i32 %i, i32 0)
  %x0 = extractelement <4 x float> %x, i32 0
  ret float %x0
}

declare <4 x float> @llvm.kgpu.isample.v4f32.v2i32.i32.i32(i32, i32, i32, <2 x i32>, i32, i32, i32)
