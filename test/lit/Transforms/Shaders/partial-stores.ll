; Stores only the modified elements of a vector, unless another store may have changed the vector in
; between, or all of it is loaded again.
; RUN: kclc-opt -run=partial-stores %s | FileCheck %s
target triple = "kgpu"

; CHECK-LABEL: @one(
; CHECK-NOT:   load
; CHECK:       store float %x
define void @one(<4 x float>* %p, float %x) {
  %old = load <4 x float>, <4 x float>* %p
  %new = insertelement <4 x float> %old, float %x, i32 0
  store <4 x float> %new, <4 x float>* %p
  ret void
}

; CHECK-LABEL: @from_another(
; CHECK-COUNT-1: load <4 x i32>
; CHECK:       store <3 x i32>
define void @from_another(<4 x i32>* %p, <4 x i32>* %q) {
  %other = load <4 x i32>, <4 x i32>* %q
  %old = load <4 x i32>, <4 x i32>* %p
  %new = shufflevector <4 x i32> %other, <4 x i32> %old, <4 x i32> <i32 2, i32 1, i32 0, i32 7>
  store <4 x i32> %new, <4 x i32>* %p
  ret void
}

; CHECK-LABEL: @whole(
; CHECK-COUNT-4: store <4 x i32> %
define void @whole(<4 x i32>* %p, <4 x i32>* %q, i32 %x, i32 %n) {
  ; The last element changes.
  %a = load <4 x i32>, <4 x i32>* %p
  %a.new = insertelement <4 x i32> %a, i32 %x, i32 3
  store <4 x i32> %a.new, <4 x i32>* %p
  ; Any element may change.
  %b = load <4 x i32>, <4 x i32>* %p
  %b.new = insertelement <4 x i32> %b, i32 %x, i32 %n
  store <4 x i32> %b.new, <4 x i32>* %p
  ; The other pointer may alias.
  %c = load <4 x i32>, <4 x i32>* %p
  %c.new = insertelement <4 x i32> %c, i32 %x, i32 0
  store <4 x i32> zeroinitializer, <4 x i32>* %q
  store <4 x i32> %c.new, <4 x i32>* %p
  %d = load <4 x i32>, <4 x i32>* %q
  %d.new = insertelement <4 x i32> %d, i32 %x, i32 0
  store <4 x i32> %d.new, <4 x i32>* %q
  %all = load <4 x i32>, <4 x i32>* %q
  store <4 x i32> %all, <4 x i32>* %p
  ret void
}
