; Reassociates sums so that they begin with their common operands: a + b is added once. Five times
; the same value are the sum of two equal pairs and one more.
; RUN: kclc-opt -run=scalarvector-reassociate,early-cse %s | FileCheck %s

; CHECK-LABEL: @shared(
; CHECK-NEXT:  [[AB:%.*]] = fadd fast float
; CHECK-NEXT:  [[ABC:%.*]] = fadd fast float [[AB]], %c
; CHECK-NEXT:  [[ABD:%.*]] = fadd fast float [[AB]], %d
; CHECK-NEXT:  fdiv fast float [[ABC]], [[ABD]]
define float @shared(float %a, float %b, float %c, float %d) {
  %ac = fadd fast float %a, %c
  %abc = fadd fast float %ac, %b
  %ad = fadd fast float %a, %d
  %abd = fadd fast float %ad, %b
  %r = fdiv fast float %abc, %abd
  ret float %r
}

; CHECK-LABEL: @equal(
; CHECK-NEXT:  [[TWO:%.*]] = fadd fast float %a, %a
; CHECK-NEXT:  [[FOUR:%.*]] = fadd fast float [[TWO]], [[TWO]]
; CHECK-NEXT:  [[FIVE:%.*]] = fadd fast float [[FOUR]], %a
; CHECK-NEXT:  ret float [[FIVE]]
define float @equal(float %a) {
  %two = fadd fast float %a, %a
  %three = fadd fast float %two, %a
  %four = fadd fast float %three, %a
  %five = fadd fast float %four, %a
  ret float %five
}

; Without `reassoc`, the order remains.
; CHECK-LABEL: @exact(
; CHECK-NEXT:  %ac = fadd float %a, %c
define float @exact(float %a, float %b, float %c, float %d) {
  %ac = fadd float %a, %c
  %abc = fadd float %ac, %b
  %ad = fadd float %a, %d
  %abd = fadd float %ad, %b
  %r = fdiv float %abc, %abd
  ret float %r
}
