; Option 48: the preamble stores the literals that don't fit into an instruction.
; dst[i] = (scale * 1.7 / (scale + 2.3)) * i + 0.37
; RUN: %compute --set=48=1 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --set=48=1 --trace %s | FileCheck %s --check-prefix=CODE
; CODE: stc
; CODE: shpe
; CODE: mad.f32 {{.*}}, c

; CHECK:      dst[0] = 0.37
; CHECK-NEXT: dst[1] = 1.33226

define void @main() {
  %i = call i32 @item()
  %x = uitofp i32 %i to float
  %k = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %a = fmul float %k, 0x3FFB333340000000
  %b = fadd float %k, 0x4002666660000000
  %r = call float @llvm.kgpu.rcp.f32(float %b)
  %s = fmul float %a, %r
  %y = call float @llvm.kgpu.mad.f32(float %x, float %s, float 0x3FD7AE1480000000)
  call void @result(float %y)
  ret void
}
declare float @llvm.kgpu.rcp.f32(float)
declare float @llvm.kgpu.mad.f32(float, float, float)
