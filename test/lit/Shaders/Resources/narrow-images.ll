; For a store to an image of halves, floats are converted to half registers. No other
; instruction uses such registers, but the shader has to declare them.
; RUN: run-shader --assembly --head=%heads/compute.ll %s | FileCheck %s
; CHECK: dcl_num_half_scalar_regs 4;
; CHECK: stib.f16.2d.typed.unpacked.4.{{.*}} hr0.x, r

define void @main() {
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %at = insertelement <2 x i32> zeroinitializer, i32 %i, i32 0
  %some = insertelement <4 x float> <float 1.0, float 2.0, float 3.0, float 4.0>, float %x, i32 0
  ; Attributes: 16 (two dimensions), 32768 (halves) and 33554432 (an image).
  call void @llvm.kgpu.store.uav.v2i32.v4f32(i32 33587216, i32 -1, i32 1, <2 x i32> %at, <4 x float> %some)
  ret void
}
declare void @llvm.kgpu.store.uav.v2i32.v4f32(i32, i32, i32, <2 x i32>, <4 x float>)
