; Image operations compute with 32-bit floats, so other types are converted: here the
; coordinates (i16), the position of the search (half) and the result (i16).
; RUN: run-shader --assembly --head=%heads/pixel.ll %s | FileCheck %s
; RUN: run-shader --chip=0x06010000 --assembly --head=%heads/pixel.ll %s | FileCheck %s

; CHECK-DAG: cov.s16f32
; CHECK-DAG: cov.f16s32
; CHECK:     img{{.*}}.sad{{.*}} (f32)(xyoo)[[SUMS:r[0-9]+.[xyzw]]], r
; CHECK:     cov.f32u16 hr{{[0-9]+.[xyzw]}}, (r)[[SUMS]]

define void @main() {
  %uv = call <2 x float> @coordinates()
  %at = fptosi <2 x float> %uv to <2 x i16>
  %place = fptrunc <2 x float> %uv to <2 x half>
  %sums = call <4 x i16> @llvm.kgpu.texture.img.v4i16.v3i32.v2i16.v2f16(i32 32, i32 -1, i32 -1, i32 -1, <3 x i32> <i32 1, i32 2, i32 3>, i32 2, <2 x i16> %at, <2 x half> %place)
  %a = extractelement <4 x i16> %sums, i32 0
  %b = extractelement <4 x i16> %sums, i32 1
  %af = uitofp i16 %a to float
  %bf = uitofp i16 %b to float
  %result0 = insertelement <4 x float> zeroinitializer, float %af, i32 0
  %result = insertelement <4 x float> %result0, float %bf, i32 1
  call void @result(<4 x float> %result)
  ret void
}

declare <4 x i16> @llvm.kgpu.texture.img.v4i16.v3i32.v2i16.v2f16(i32, i32, i32, i32, <3 x i32>, i32, <2 x i16>, <2 x half>)
