; Annotates the operands of the GPU's intrinsics, and floating-point constants, in printed IR.
; RUN: kclc-opt -annotate %s | FileCheck --match-full-lines --strict-whitespace %s

declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare <4 x i32> @llvm.kgpu.isample.v4i32.v2i32.i32.i32(i32, i32, i32, <2 x i32>, i32, i32, i32)
declare void @llvm.kgpu.store.uav.i32.v4i32(i32, i32, i32, i32, <4 x i32>)
declare <4 x i32> @llvm.kgpu.ldc.v4i32(i32, i32, i32, i32, i32, i32)
declare float @llvm.kgpu.max.f32(float, float)

; CHECK:define void @f(float %x, half %h, double %d, i32 %mode, <2 x i32> %i, <2 x float> %c) {
define void @f(float %x, half %h, double %d, i32 %mode, <2 x i32> %i, <2 x float> %c) {
; CHECK-NEXT:  %1 = call {{.*}}@llvm.kgpu.fsample{{.*}} ; Level Bindless Tex2D
  call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 33, i32 0, i32 0, <2 x i32> %i, i32 2, <2 x float> %c, i32 0)
; CHECK-NEXT:  %2 = call {{.*}}@llvm.kgpu.fsample{{.*}} ; NonBindless FeedbackMask=5 Buf
  call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 167772204, i32 0, i32 0, <2 x i32> %i, i32 %mode, <2 x float> %c, i32 0)
; CHECK-NEXT:  %3 = call {{.*}}@llvm.kgpu.isample{{.*}} ; Multisample NonBindless
  call <4 x i32> @llvm.kgpu.isample.v4i32.v2i32.i32.i32(i32 0, i32 0, i32 0, <2 x i32> %i, i32 2, i32 0, i32 0)
; CHECK-NEXT:  call {{.*}}@llvm.kgpu.store.uav{{.*}} ; Bindless Array ImageRW
  call void @llvm.kgpu.store.uav.i32.v4i32(i32 769, i32 0, i32 0, i32 0, <4 x i32> zeroinitializer)
; CHECK-NEXT:  %4 = call {{.*}}@llvm.kgpu.ldc{{.*}} ; NonBindless
  call <4 x i32> @llvm.kgpu.ldc.v4i32(i32 2, i32 0, i32 0, i32 0, i32 0, i32 0)
; CHECK-NEXT:  %5 = call {{.*}}@llvm.kgpu.max{{.*}} ; Op1=~1.000000e-01
  call float @llvm.kgpu.max.f32(float %x, float 0x3FB99999A0000000)
; CHECK-NEXT:  %6 = fadd float %x, 5.000000e-01
  fadd float %x, 0.5
; CHECK-NEXT:  %7 = fadd half %h, 0xH2E66                      ; Op1=~9.997559e-02
  fadd half %h, 0xH2E66
; CHECK-NEXT:  %8 = fadd double %d, 0x7FF0000000000000         ; Op1=~inf
  fadd double %d, 0x7FF0000000000000
  ret void
}
