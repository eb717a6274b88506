; A sample whose result is only used in half precision returns halves. A half texel that
; is only extended is read in full precision.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE

; CHECK: dst[0] = 1
; CODE-NOT: mov.{{f16f32|f32f16}}
; CODE: saml hr
; CODE-NOT: mov.{{f16f32|f32f16}}
; CODE: isam r
; CODE-NOT: mov.{{f16f32|f32f16}}
; CODE: stg

define void @main() {
  %texel = call reassoc <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> <float 0.25, float 0.25>, i32 0)
  %r = extractelement <4 x float> %texel, i32 0
  %g = extractelement <4 x float> %texel, i32 1
  %rh = fptrunc float %r to half
  %gh = fptrunc float %g to half
  %sum = fadd half %rh, %gh
  %wide = fpext half %sum to float
  %fetched = call <4 x half> @llvm.kgpu.isample.v4f16.v2i32.v2i32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x i32> zeroinitializer, i32 0)
  %b = extractelement <4 x half> %fetched, i32 2
  %bf = fpext half %b to float
  %all = fadd float %wide, %bf
  call void @result(float %all)
  ret void
}

declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare <4 x half> @llvm.kgpu.isample.v4f16.v2i32.v2i32.i32(i32, i32, i32, <2 x i32>, i32, <2 x i32>, i32)
