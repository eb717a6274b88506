; 32 values in read-only memory: the preamble copies them to constant registers, four
; rows with each instruction. dst[i] = a polynomial of i / 128 with src[0 .. 31].
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE --implicit-check-not=ldg.f32
; CODE:         shps
; CODE-COUNT-2: ldg.k
; CODE-NOT:     stc
; CODE:         shpe

; CHECK:      dst[0] = 31
; CHECK-NEXT: dst[1] = 31.2362
; CHECK-NEXT: dst[63] = 59.1375
; CHECK-NEXT: dst[64] = 60
; CHECK-NEXT: dst[127] = 459.352

define void @main() {
  %i = call i32 @item()
  %xi = uitofp i32 %i to float
  %x = fmul float %xi, 0x3F80000000000000
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sp = inttoptr i32 %s to i32 addrspace(1)*
  %v0 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %sp, i32 0, i32 0, i32 16)
  %s0 = call float @step(float 0.0, float %x, <4 x float> %v0)
  %v1 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %sp, i32 16, i32 0, i32 16)
  %s1 = call float @step(float %s0, float %x, <4 x float> %v1)
  %v2 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %sp, i32 32, i32 0, i32 16)
  %s2 = call float @step(float %s1, float %x, <4 x float> %v2)
  %v3 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %sp, i32 48, i32 0, i32 16)
  %s3 = call float @step(float %s2, float %x, <4 x float> %v3)
  %v4 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %sp, i32 64, i32 0, i32 16)
  %s4 = call float @step(float %s3, float %x, <4 x float> %v4)
  %v5 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %sp, i32 80, i32 0, i32 16)
  %s5 = call float @step(float %s4, float %x, <4 x float> %v5)
  %v6 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %sp, i32 96, i32 0, i32 16)
  %s6 = call float @step(float %s5, float %x, <4 x float> %v6)
  %v7 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %sp, i32 112, i32 0, i32 16)
  %s7 = call float @step(float %s6, float %x, <4 x float> %v7)
  call void @result(float %s7)
  ret void
}

; Evaluates four more coefficients.
define internal float @step(float %y, float %x, <4 x float> %row) alwaysinline {
  %e0 = extractelement <4 x float> %row, i32 0
  %y0 = call float @llvm.kgpu.mad.f32(float %y, float %x, float %e0)
  %e1 = extractelement <4 x float> %row, i32 1
  %y1 = call float @llvm.kgpu.mad.f32(float %y0, float %x, float %e1)
  %e2 = extractelement <4 x float> %row, i32 2
  %y2 = call float @llvm.kgpu.mad.f32(float %y1, float %x, float %e2)
  %e3 = extractelement <4 x float> %row, i32 3
  %y3 = call float @llvm.kgpu.mad.f32(float %y2, float %x, float %e3)
  ret float %y3
}
declare <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)*, i32, i32, i32)
declare float @llvm.kgpu.mad.f32(float, float, float)
