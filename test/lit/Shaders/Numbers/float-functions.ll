; sinh(0.5), cosh(0.5), tanh(-2), asin(0.3) + acos(0.3) + asin(-0.5), the latter in a vector, and
; atan(-3).
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 0.521095
; CHECK-NEXT: dst[1] = 1.12763
; CHECK-NEXT: dst[63] = -0.964028
; CHECK-NEXT: dst[64] = 1.0471
; CHECK-NEXT: dst[127] = -1.2490

define void @main() {
  %i = call i32 @item()
  %n = call float @source(i32 %i)
  ; Not constants, since these would be folded.
  %zero = fmul float %n, 0.0
  %x0 = fadd float %zero, 0.5
  %x1 = fadd float %zero, -2.0
  %x2 = fadd float %zero, 0x3FD3333340000000
  %x3 = fadd float %zero, -3.0
  %sinh = call float @llvm.kgpu.hsin.f32(float %x0)
  %cosh = call float @llvm.kgpu.hcos.f32(float %x0)
  %tanh = call float @llvm.kgpu.htan.f32(float %x1)
  %asin = call float @llvm.kgpu.asin.f32(float %x2)
  %acos = call float @llvm.kgpu.acos.f32(float %x2)
  %quarter = fadd float %asin, %acos
  %x4 = fmul float %x1, 0.25
  %vector = insertelement <2 x float> undef, float %x4, i32 1
  %asins = call <2 x float> @llvm.kgpu.asin.v2f32(<2 x float> %vector)
  %element = extractelement <2 x float> %asins, i32 1
  %sixth = fadd float %quarter, %element
  %atan = call float @llvm.kgpu.atan.f32(float %x3)
  %is1 = icmp eq i32 %i, 1
  %is63 = icmp eq i32 %i, 63
  %is64 = icmp eq i32 %i, 64
  %is127 = icmp eq i32 %i, 127
  %a = select i1 %is1, float %cosh, float %sinh
  %b = select i1 %is63, float %tanh, float %a
  %c = select i1 %is64, float %sixth, float %b
  %d = select i1 %is127, float %atan, float %c
  call void @result(float %d)
  ret void
}

declare float @llvm.kgpu.hsin.f32(float)
declare float @llvm.kgpu.hcos.f32(float)
declare float @llvm.kgpu.htan.f32(float)
declare float @llvm.kgpu.asin.f32(float)
declare <2 x float> @llvm.kgpu.asin.v2f32(<2 x float>)
declare float @llvm.kgpu.acos.f32(float)
declare float @llvm.kgpu.atan.f32(float)
