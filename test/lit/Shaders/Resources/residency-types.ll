; Whether a texel has memory is a word, whatever the type of the result. It is converted if the
; result consists of halves, and the missing elements of a vector are undefined.
; RUN: run-shader --assembly --options=-verify-machineinstrs --head=%heads/pixel.ll %s | FileCheck %s
; RUN: run-shader --assembly -O=0 --options=-verify-machineinstrs --head=%heads/pixel.ll %s | FileCheck %s

; CHECK-DAG: gather4r.rck (xooo)[[HALF:r[0-9]+.[xyzw]]],
; CHECK-DAG: cov.s32s16 {{.*}}, [[HALF]];
; CHECK-DAG: ldib.f32.{{.*}}.rck
; CHECK-DAG: sam.rck (xooo)r

define void @main() {
  %uv = call <2 x float> @coordinates()
  %half = call <4 x half> @llvm.kgpu.gather.4x.v4f16.v2f32.i32(i32 4128, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> %uv, i32 0)
  %half.x = extractelement <4 x half> %half, i32 0
  %half.bits = bitcast half %half.x to i16

  ; InstCombine turns this into an element of a vector of eight.
  %word = call <4 x i32> @llvm.kgpu.fsample.v4i32.v2f32.i32(i32 4128, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> %uv, i32 0)
  %word.x = extractelement <4 x i32> %word, i32 0
  %short = trunc i32 %word.x to i16

  ; A load of texels would return halves.
  %at = fptosi <2 x float> %uv to <2 x i32>
  %float = call <4 x float> @llvm.kgpu.load.uav.v4f32.v2i32(i32 2576, i32 -1, i32 3, <2 x i32> %at)
  %float.x = extractelement <4 x float> %float, i32 0
  %narrow = fptrunc float %float.x to half

  %both = and i16 %half.bits, %short
  %number = uitofp i16 %both to half
  %sum = fadd half %number, %narrow
  %red = fpext half %sum to float
  %color = insertelement <4 x float> zeroinitializer, float %red, i32 0
  call void @result(<4 x float> %color)
  ret void
}

declare <4 x half> @llvm.kgpu.gather.4x.v4f16.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare <4 x i32> @llvm.kgpu.fsample.v4i32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare <4 x float> @llvm.kgpu.load.uav.v4f32.v2i32(i32, i32, i32, <2 x i32>)
