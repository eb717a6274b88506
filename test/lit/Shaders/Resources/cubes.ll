; For image reads and size queries, a cube is an array of six faces.
; RUN: run-shader --assembly --head=%heads/compute.ll %s | FileCheck %s

; CHECK-DAG: saml.a (f32)
; CHECK-DAG: resinfo.u32.3d
define void @main() {
  ; Bit 22 of the attributes: image coordinates.
  %texel = call <4 x float> @llvm.kgpu.fsample.v4f32.v3f32.i32(i32 4194368, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <3 x float> zeroinitializer, i32 0)
  %size = call <3 x i32> @llvm.kgpu.uav.resinfo.v3i32(i32 32, i32 -1, i32 1)
  %red = extractelement <4 x float> %texel, i32 0
  %faces = extractelement <3 x i32> %size, i32 2
  %number = uitofp i32 %faces to float
  %both = fadd float %red, %number
  call void @result(float %both)
  ret void
}

declare <4 x float> @llvm.kgpu.fsample.v4f32.v3f32.i32(i32, i32, i32, <2 x i32>, i32, <3 x float>, i32)
declare <3 x i32> @llvm.kgpu.uav.resinfo.v3i32(i32, i32, i32)
