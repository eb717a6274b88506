; Initial texture reads only support the centres of pixels: a sample at a covered
; position in the pixel (usage 10) remains an instruction.
; RUN: sed 's/^!kgpu.symbols.input = .*/!kgpu.symbols.input = !{!1000, !1001, !1}/' %heads/pixel.ll > %t
; RUN: run-shader --chip=0x07020000 --set=82=1 --assembly --head=%t %s | FileCheck %s
; RUN: sed 's/i32 2595}/i32 2339}/' %s > %t.centre.ll
; RUN: run-shader --chip=0x07020000 --set=82=1 --assembly --head=%t %t.centre.ll | FileCheck %s --check-prefix=CENTRE

; CHECK: {{^ *sam }}
; CENTRE-NOT: {{^ *sam }}

@where = external constant <2 x float>

define void @main() {
  %ij = call <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>* @where, i32 0, i32 2)
  %u = call float @llvm.kgpu.interp.f32(i32 2, i32 4, i32 0, <2 x float> %ij)
  %v = call float @llvm.kgpu.interp.f32(i32 2, i32 5, i32 0, <2 x float> %ij)
  %uv0 = insertelement <2 x float> undef, float %u, i32 0
  %uv = insertelement <2 x float> %uv0, float %v, i32 1
  %texel = call <4 x float> @texel(<2 x float> %uv)
  call void @result(<4 x float> %texel)
  ret void
}

!1 = !{<2 x float>* @where, i32 4, i32 2, i64 0, i32 2595}
