; Combine calls, which are hints for consecutive registers,
; don't keep values alive, and have at most four operands.
; RUN: kclc-opt -run=KGPUISelPrepare %s | FileCheck %s
; RUN: kclc-opt -run=KGPUISelPrepare -enable-strict-combine=0 %s | FileCheck %s --check-prefix=WIDE
; RUN: kclc-opt -run=KGPUISelPrepare -enable-combine-aware-dce=0 %s | FileCheck %s --check-prefix=ALL
target triple = "kgpu"

; CHECK-LABEL: @dead(
; CHECK-NOT:     fneg
; CHECK:         call void @llvm.kgpu.fcombine2.f32(float %y, float %z), !preserve
; CHECK-NOT:     combine
; CHECK:       }
; WIDE-LABEL:  @dead(
; WIDE:          call void @llvm.kgpu.fcombine4.f32(float undef, float 1.000000e+00, float %y, float %z)
; ALL-LABEL:   @dead(
; ALL:           call void @llvm.kgpu.fcombine4.f32(float %x, float 1.000000e+00, float %y, float %z)
define float @dead(float %a) {
  %inner = fneg float %a
  %x = call float @llvm.sqrt.f32(float %inner)
  %y = call float @llvm.sqrt.f32(float %a)
  %z = call float @llvm.exp2.f32(float %a)
  call void @llvm.kgpu.fcombine4.f32(float %x, float 1.0, float %y, float %z), !preserve !0
  %r = fdiv float %y, %z
  ret float %r
}

; CHECK-LABEL: @long(
; CHECK:         call void @llvm.kgpu.icombine4.i32(i32 %a, i32 %b, i32 %c, i32 %d)
; CHECK-NEXT:    call void @llvm.kgpu.icombine2.i32(i32 %e, i32 %f)
define void @long(i32 %a, i32 %b, i32 %c, i32 %d, i32 %e, i32 %f) {
  call void @llvm.kgpu.icombine6.i32(i32 %a, i32 %b, i32 %c, i32 %d, i32 %e, i32 %f)
  ret void
}

; The PHI shares its register with the value of the next iteration, so it isn't part of the vector.
; CHECK-LABEL: @loop(
; CHECK:         call void @llvm.kgpu.fcombine2.f32(float %y, float %z)
define float @loop(float %y, float %z, i1 %c) {
  br label %round
round:
  %x = phi float [ %y, %0 ], [ %next, %round ]
  call void @llvm.kgpu.fcombine3.f32(float %x, float %y, float %z)
  %next = call float @llvm.sqrt.f32(float %x)
  br i1 %c, label %round, label %end
end:
  ret float %z
}

declare float @llvm.sqrt.f32(float)
declare float @llvm.exp2.f32(float)
declare void @llvm.kgpu.fcombine3.f32(float, float, float)
declare void @llvm.kgpu.fcombine4.f32(float, float, float, float)
declare void @llvm.kgpu.icombine6.i32(i32, i32, i32, i32, i32, i32)
!0 = !{i32 1}
