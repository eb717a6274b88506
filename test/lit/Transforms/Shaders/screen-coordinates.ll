; Removes the driver's mark for samples at the position of their pixel if the coordinates differ
; from that. Variable 152 is the position, and its address space has number 0.
; RUN: kclc-opt -run=InstPatternMatch %s | FileCheck %s
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 1, i32 8, i32 0, i32 0>
@position = external constant <4 x float>

; CHECK: call {{.*}} !kgpu.screen_coord_tex_usage [[PART:![0-9]+]], !kgpu.balance.candidate [[SCREEN:![0-9]+]]
; CHECK-NOT: call {{.*}} !kgpu.screen_coord_tex_usage
; CHECK: !kgpu.screen_coord_tex_usage = !{[[PART]]}
; CHECK: [[SCREEN]] = !{i32 4, i32 0}

define float @main() {
  %p = load <4 x float>, <4 x float> addrspace(8388608)* null
  %x = extractelement <4 x float> %p, i32 0
  %y = extractelement <4 x float> %p, i32 1
  %xi = fptoui float %x to i32
  %yi = fptoui float %y to i32
  %at0 = insertelement <2 x i32> undef, i32 %xi, i32 0
  %at = insertelement <2 x i32> %at0, i32 %yi, i32 1
  %turned0 = insertelement <2 x i32> undef, i32 %yi, i32 0
  %turned = insertelement <2 x i32> %turned0, i32 %xi, i32 1
  %a = call <4 x float> @llvm.kgpu.isample.v4f32.v2i32.v2i32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x i32> %at, i32 0), !kgpu.screen_coord_tex_usage !2, !kgpu.balance.candidate !4
  %b = call <4 x float> @llvm.kgpu.isample.v4f32.v2i32.v2i32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x i32> %turned, i32 0), !kgpu.screen_coord_tex_usage !3
  %ax = extractelement <4 x float> %a, i32 0
  %bx = extractelement <4 x float> %b, i32 0
  %r = fadd float %ax, %bx
  ret float %r
}

declare <4 x float> @llvm.kgpu.isample.v4f32.v2i32.v2i32.i32(i32, i32, i32, <2 x i32>, i32, <2 x i32>, i32)

!kgpu.named_addrspace.bases = !{!0}
!kgpu.variable_info = !{!1}
!kgpu.screen_coord_tex_usage = !{!2, !3}
!0 = !{<4 x float>* @position}
!1 = !{<4 x float>* @position, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 152}
!2 = !{<4 x i32> <i32 1, i32 0, i32 4, i32 2>}
!3 = !{<4 x i32> <i32 1, i32 0, i32 8, i32 2>}
!4 = !{i32 2, i32 0}
