; Sums that are the components of a vector are reassociated in the same way: their common operands
; are added once, and the remaining additions are vector operations again.
; RUN: kclc-opt -run=scalarvector-reassociate,early-cse %s | FileCheck %s

; CHECK-LABEL: @constants(
; CHECK-NEXT:  fadd fast float 3.000000e+00, %a, !combine ![[X:[0-9]+]]
; CHECK-NEXT:  fadd fast float 3.000000e+00, %b, !combine ![[Y:[0-9]+]]
define float @constants(float %a, float %b) {
  %x1 = fadd fast float %a, 1.0, !combine !1
  %y1 = fadd fast float %b, 1.0, !combine !2
  %x2 = fadd fast float %x1, 2.0, !combine !4
  %y2 = fadd fast float %y1, 2.0, !combine !5
  %r = fdiv fast float %x2, %y2
  ret float %r
}

; The sums already begin with their common operands, so they remain unchanged.
; CHECK-LABEL: @left_alone(
; CHECK-NEXT:  %x1 = fadd fast float %u, %v
; CHECK-NEXT:  %x2 = fadd fast float %x1, %a
define float @left_alone(float %a, float %b, float %u, float %v) {
  %x1 = fadd fast float %u, %v, !combine !1
  %y1 = fadd fast float %u, %v, !combine !2
  %x2 = fadd fast float %x1, %a, !combine !4
  %y2 = fadd fast float %y1, %b, !combine !5
  %r = fdiv fast float %x2, %y2
  ret float %r
}

; Constants in the same places of only one component can't be folded.
; CHECK-LABEL: @constants_of_one(
; CHECK-NEXT:  %x1 = fadd fast float %a, %b
; CHECK-NEXT:  %y1 = fadd fast float %c, 1.000000e+00
; CHECK-NEXT:  %x2 = fadd fast float %x1, %d
; CHECK-NEXT:  %y2 = fadd fast float %y1, 2.000000e+00
define float @constants_of_one(float %a, float %b, float %c, float %d) {
  %x1 = fadd fast float %a, %b, !combine !1
  %y1 = fadd fast float %c, 1.0, !combine !2
  %x2 = fadd fast float %x1, %d, !combine !4
  %y2 = fadd fast float %y1, 2.0, !combine !5
  %r = fdiv fast float %x2, %y2
  ret float %r
}

; Trees of different sizes are reassociated separately, and lose the marks of vector components.
; CHECK-LABEL: @different(
; CHECK-NEXT:  [[T:%.*]] = fadd fast float %a, 2.000000e+00
; CHECK-NEXT:  fadd fast float [[T]], 1.000000e+00
; CHECK-NEXT:  %y2 =
define float @different(float %a, float %b) {
  %x1 = fadd fast float %a, 1.0, !combine !1
  %x2 = fadd fast float %x1, 2.0, !combine !4
  %y2 = fadd fast float %b, 2.0, !combine !5
  %r = fdiv fast float %x2, %y2
  ret float %r
}

; CHECK: ![[X]] = !{![[V:[0-9]+]], i32 0}
; CHECK: ![[V]] = distinct !{}
; CHECK: ![[Y]] = !{![[V]], i32 1}

!0 = distinct !{}
!1 = !{!0, i32 0}
!2 = !{!0, i32 1}
!3 = distinct !{}
!4 = !{!3, i32 0}
!5 = !{!3, i32 1}
