; Reductions and scans of a vector are split into its elements.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 7502
; CHECK-NEXT: dst[1] = 7504
; CHECK-NEXT: dst[63] = 7628

define void @main() {
  %i = call i32 @item()
  %m = call <4 x i8> @llvm.kgpu.subgroup.reduce.int.v4i8(i32 5, <4 x i8> zeroinitializer, <4 x i8> <i8 1, i8 7, i8 3, i8 -1>)
  %m1 = extractelement <4 x i8> %m, i32 1
  %h = call <2 x half> @llvm.kgpu.subgroup.reduce.float.v2f16(i32 5, <2 x half> zeroinitializer, <2 x half> <half 3.0, half 5.0>)
  %h1 = extractelement <2 x half> %h, i32 1
  %s = call <2 x i32> @llvm.kgpu.subgroup.inclusive.int.v2i32(i32 0, <2 x i32> zeroinitializer, <2 x i32> <i32 -1, i32 2>)
  %s1 = extractelement <2 x i32> %s, i32 1
  %a = sitofp i8 %m1 to float
  %b = fpext half %h1 to float
  %c = uitofp i32 %s1 to float
  %a1 = fmul float %a, 1000.0
  %b1 = fmul float %b, 100.0
  %ab = fadd float %a1, %b1
  %abc = fadd float %ab, %c
  call void @result(float %abc)
  ret void
}

declare <4 x i8> @llvm.kgpu.subgroup.reduce.int.v4i8(i32, <4 x i8>, <4 x i8>)
declare <2 x half> @llvm.kgpu.subgroup.reduce.float.v2f16(i32, <2 x half>, <2 x half>)
declare <2 x i32> @llvm.kgpu.subgroup.inclusive.int.v2i32(i32, <2 x i32>, <2 x i32>)
