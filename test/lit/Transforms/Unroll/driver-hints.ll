; Unroll factors that a driver sets in the metadata of loops. With 0, the loop isn't unrolled.
; RUN: kclc-opt -run=kgpu-unroll-plan,loop-unroll %s | FileCheck %s
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

; CHECK-LABEL: @four(
; CHECK-COUNT-4: store volatile
; CHECK-NOT: store volatile
define void @four(i32* %p) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  store volatile i32 %i, i32* %p
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, 1000
  br i1 %more, label %loop, label %end, !llvm.loop !0
end:
  ret void
}

; CHECK-LABEL: @none(
; CHECK-COUNT-1: store volatile
; CHECK-NOT: store volatile
define void @none(i32* %p) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  store volatile i32 %i, i32* %p
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, 4
  br i1 %more, label %loop, label %end, !llvm.loop !2
end:
  ret void
}

!0 = distinct !{!0, !1}
!1 = !{!"llvm.loopunroll.count", i32 4}
!2 = distinct !{!2, !3}
!3 = !{!"llvm.loopunroll.enable", i32 0}
