; Metadata marks the scalars that are the components of a vector. A call after the last component
; tells instruction selection to use consecutive registers.
; RUN: kclc-opt -run=kgpu-convert-metadata %s | FileCheck %s
; RUN: kclc-opt -run=kgpu-convert-metadata -no-cm %s | FileCheck %s --check-prefix=KEPT
; RUN: sed "s/i32 7, i32 15/i32 7, i32 7/" %s > %t.ll
; RUN: kclc-opt -run=kgpu-convert-metadata %t.ll | FileCheck %s --check-prefix=KEPT
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

; KEPT-NOT: call void @llvm.kgpu.{{.}}combine
; KEPT: !combine
; CHECK-NOT: !combine

; The operands are in the order of the vector, not in that of the code.
; CHECK-LABEL: @four(
; CHECK: %x = fadd
; CHECK-NEXT: call void @llvm.kgpu.fcombine4.f32(float %x, float %y, float %z, float %w)
define void @four(float %a) {
  %w = fadd float %a, 4.0, !combine !4
  %y = fadd float %a, 2.0, !combine !2
  %z = fadd float %a, 3.0, !combine !3
  %x = fadd float %a, 1.0, !combine !1
  ret void
}

; A clamp is folded into its operand, which then has no register to
; combine. Each copy of a marked instruction in an unrolled loop
; belongs to another vector, and so do the components in other blocks.
; CHECK-LABEL: @copies(
; CHECK: %z0 = add
; CHECK-NEXT: call void @llvm.kgpu.icombine2.i32(i32 %x0, i32 %z0)
; CHECK: %y1 = add
; CHECK-NEXT: call void @llvm.kgpu.icombine2.i32(i32 %x1, i32 %y1)
; CHECK: %c1 = fadd
; CHECK-NOT: combine
define void @copies(i32 %a, float %f) {
  %x0 = add i32 %a, 1, !combine !1
  %z0 = add i32 %a, 3, !combine !3
  %x1 = add i32 %a, 4, !combine !1
  %y1 = add i32 %a, 5, !combine !2
  %c0 = fadd float %f, 1.0, !combine !6
  %c1 = fadd float %f, 2.0, !combine !7
  %c = call float @llvm.kgpu.clamp.f32(float %c0)
  br label %next
next:
  %w2 = add i32 %a, 9, !combine !4
  ret void
}

; Only adjacent components are interpolated by one instruction.
; CHECK-LABEL: @interpolated(
; CHECK: call void @llvm.kgpu.fcombine2.f32(float %x, float %y)
; CHECK-NOT: combine
define void @interpolated(<2 x float> %ij) {
  %x = call float @llvm.kgpu.interp.f32(i32 2, i32 4, i32 0, <2 x float> %ij), !combine !1
  %y = call float @llvm.kgpu.interp.f32(i32 2, i32 5, i32 0, <2 x float> %ij), !combine !2
  %w = call float @llvm.kgpu.interp.f32(i32 2, i32 7, i32 0, <2 x float> %ij), !combine !4
  ret void
}

; CHECK-LABEL: @phis(
; CHECK: %y = phi float
; CHECK-NEXT: call void @llvm.kgpu.fcombine2.f32(float %x, float %y)
define void @phis(float %a) {
  br label %loop
loop:
  %x = phi float [ %a, %0 ], [ %x, %loop ], !combine !1
  %y = phi float [ %a, %0 ], [ %y, %loop ], !combine !2
  br label %loop
}

declare float @llvm.kgpu.clamp.f32(float)
declare float @llvm.kgpu.interp.f32(i32, i32, i32, <2 x float>)

!0 = distinct !{}
!1 = !{!0, i32 0}
!2 = !{!0, i32 1}
!3 = !{!0, i32 2}
!4 = !{!0, i32 3}
!5 = distinct !{}
!6 = !{!5, i32 0}
!7 = !{!5, i32 1}
