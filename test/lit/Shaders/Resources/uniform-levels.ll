; Uniform offsets and levels of detail can stay in uniform registers: those that the
; scalar unit computes, if an option enables it, and those that it loads.
; RUN: %compute %s | FileCheck %s
; RUN: %compute --set=28=1 "--options=-uppf-mustvec -PromoteAllLDCUBut=1" %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --set=28=1 "--options=-uppf-mustvec -PromoteAllLDCUBut=1" --trace %s | FileCheck %s --check-prefix=CODE
; CODE-COUNT-3: saml r{{[0-9.xyzw]+}}, r{{[0-9.xyzw]+}}, ur

; CHECK:      dst[0] = 102
; CHECK-NEXT: dst[1] = 102
; CHECK-NEXT: dst[63] = 102
; CHECK-NEXT: dst[64] = 122
; CHECK-NEXT: dst[127] = 122

define void @main() {
  %i = call i32 @item()
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %x = uitofp i32 %i to float
  %u = fmul float %x, 0.0078125
  %uv0 = insertelement <2 x float> undef, float %u, i32 0
  %uv = insertelement <2 x float> %uv0, float 0.25, i32 1

  %next = add i32 %group, 1
  %nf = uitofp i32 %next to float
  %level = fmul float %nf, 1.5
  %bits = bitcast float %level to i32
  %a = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %uv, i32 %bits)

  ; Three offsets, then the level.
  %even = shl i32 %group, 1
  %o0 = insertelement <4 x i32> <i32 undef, i32 1, i32 0, i32 0>, i32 %even, i32 0
  %o1 = insertelement <4 x i32> %o0, i32 %bits, i32 3
  %b = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v4i32(i32 544, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %uv, <4 x i32> %o1)

  %row = call <4 x i32> @llvm.kgpu.ldc.v4i32(i32 0, i32 -1, i32 0, i32 %group, i32 0, i32 0)
  %c = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v4i32(i32 544, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %uv, <4 x i32> %row)

  %ab = fadd <4 x float> %a, %b
  %abc = fadd <4 x float> %ab, %c
  %red = extractelement <4 x float> %abc, i32 0
  %green = extractelement <4 x float> %abc, i32 1
  %blue = extractelement <4 x float> %abc, i32 2
  %green10 = fmul float %green, 10.0
  %blue100 = fmul float %blue, 100.0
  %rg = fadd float %red, %green10
  %rgb = fadd float %rg, %blue100
  call void @result(float %rgb)
  ret void
}
declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v4i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, <4 x i32>)
declare <4 x i32> @llvm.kgpu.ldc.v4i32(i32, i32, i32, i32, i32, i32)
