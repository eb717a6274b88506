; Bit 12 of the attributes of a sample asks whether the texel has memory, instead of reading it.
; The hardware can't do that before a shader starts, as it can for the sample of the texel.
; RUN: run-shader --assembly --chip=0x07020000 --set=82=1 --head=%heads/pixel.ll %s | FileCheck %s --check-prefix=EARLY
; EARLY-NOT: sam (
; EARLY:     sam.rck (xooo)

define void @main() {
  %uv = call <2 x float> @coordinates()
  %texel = call <4 x float> @texel(<2 x float> %uv)
  %answer = call <4 x i32> @llvm.kgpu.fsample.v4i32.v2f32.i32(i32 4128, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> %uv, i32 0)
  %status = extractelement <4 x i32> %answer, i32 0
  %exists = icmp ne i32 %status, 0
  %color = select i1 %exists, <4 x float> %texel, <4 x float> zeroinitializer
  call void @result(<4 x float> %color)
  ret void
}

declare <4 x i32> @llvm.kgpu.fsample.v4i32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
