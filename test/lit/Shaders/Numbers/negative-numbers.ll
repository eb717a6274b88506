; In instructions with three sources, the sign of an immediate is in the source
; modifier, so that no register is needed. dst[i] = (20 + i / 2) * (i + 20) - 1
; RUN: run-shader --head=%heads/compute.ll --options=-no-ll %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --options=-no-ll --trace %s | FileCheck %s --check-prefix=CODE

; CHECK:      dst[0] = 399
; CHECK-NEXT: dst[1] = 429.5
; CHECK-NEXT: dst[63] = 4273.5
; CODE: mad.f32 {{.*}}, -0x3f000000,
; CODE: mad.f32 {{.*}}, -0x3f800000

define void @main() {
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %y = fadd float %x, 20.0
  %a = call float @llvm.kgpu.mad.f32(float %x, float -0.5, float %y)
  %b = call float @llvm.kgpu.mad.f32(float %a, float %y, float -1.0)
  call void @result(float %b)
  ret void
}
declare float @llvm.kgpu.mad.f32(float, float, float)
