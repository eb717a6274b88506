; The hardware can execute samples before a pixel shader starts, if their coordinates
; are inputs and they have no other operands. The picture is the same.
; RUN: %pixel %s > %t.plain
; RUN: %pixel --set=82=1 %s > %t.initial
; RUN: diff %t.plain %t.initial

; One sample is left, since its coordinates are computed.
; RUN: run-shader --chip=0x07020000 --set=82=1 --trace --head=%heads/pixel.ll %S/../Stages/vertex.ll %s | FileCheck %s
; CHECK:     {{ sam }}
; CHECK-NOT: {{ sam }}

; All results are defined together at the entry, so one that is spilled has to be stored
; after the last of them.
; RUN: python3 %heads/texels-across.py 20 > %t.ll
; RUN: run-shader --compile --chip=0x08010000 -O=0 --registers=8 --set=82=1 --options=-verify-machineinstrs --head=%heads/pixel.ll %t.ll

define void @main() {
  %uv = call <2 x float> @coordinates()
  %first = call <4 x float> @texel(<2 x float> %uv)
  ; Returns halves.
  %second = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> %uv, i32 0)
  %aside = fadd <2 x float> %uv, <float 0.5, float 0.0>
  %third = call <4 x float> @texel(<2 x float> %aside)
  %wide = fpext <4 x half> %second to <4 x float>
  %sum = fadd <4 x float> %first, %wide
  %result = fsub <4 x float> %sum, %third
  call void @result(<4 x float> %result)
  ret void
}

declare <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
