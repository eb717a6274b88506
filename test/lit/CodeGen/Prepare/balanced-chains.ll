; RUN: kclc-opt -run=kgpu-codegen-prepare %s | FileCheck %s

; Balances chains of additions: two pairs in parallel, then their sums. The first operand, often the
; result of the previous iteration, is available first.
define float @sum(float %s, float %a, float %b, float %c, float %d) {
; CHECK-LABEL: @sum(
; CHECK-NEXT: [[A:%.*]] = fadd reassoc float %s, %a
; CHECK-NEXT: [[B:%.*]] = fadd reassoc float %b, %c
; CHECK-NEXT: [[C:%.*]] = fadd reassoc float %d, [[A]]
; CHECK-NEXT: [[D:%.*]] = fadd reassoc float [[B]], [[C]]
; CHECK-NEXT: ret float [[D]]
  %1 = fadd reassoc float %s, %a
  %2 = fadd reassoc float %1, %b
  %3 = fadd reassoc float %2, %c
  %4 = fadd reassoc float %3, %d
  ret float %4
}

; Without reassoc, another order would round differently.
define float @exact(float %s, float %a, float %b, float %c, float %d) {
; CHECK-LABEL: @exact(
; CHECK: fadd float %1, %b
; CHECK: fadd float %2, %c
; CHECK: fadd float %3, %d
  %1 = fadd float %s, %a
  %2 = fadd float %1, %b
  %3 = fadd float %2, %c
  %4 = fadd float %3, %d
  ret float %4
}

; An addition that is fused with a product has half the latency, so the chain remains.
define float @products(float %s, float %a, float %b, float %c, float %d) {
; CHECK-LABEL: @products(
; CHECK: fadd reassoc float %3, %d
  %p = fmul reassoc contract float %a, %a
  %1 = fadd reassoc float %s, %p
  %2 = fadd reassoc float %1, %b
  %3 = fadd reassoc float %2, %c
  %4 = fadd reassoc float %3, %d
  ret float %4
}

; One instruction adds three integers.
define i32 @integers(i32* %p, i32 %a, i32 %b, i32 %c, i32 %d, i32 %e, i32 %f, i32 %g, i32 %h, i32 %i) {
; CHECK-LABEL: @integers(
; CHECK-NEXT: [[A:%.*]] = call i32 @llvm.kgpu.sad.i32(i32 %a, i32 %b, i32 %c, i32 0)
; CHECK-NEXT: [[B:%.*]] = call i32 @llvm.kgpu.sad.i32(i32 %d, i32 %e, i32 %f, i32 0)
; CHECK-NEXT: [[C:%.*]] = call i32 @llvm.kgpu.sad.i32(i32 %g, i32 %h, i32 %i, i32 0)
; CHECK-NEXT: [[D:%.*]] = call i32 @llvm.kgpu.sad.i32(i32 [[C]], i32 [[B]], i32 [[A]], i32 0)
; CHECK-NEXT: ret i32 [[D]]
  %1 = add i32 %a, %b
  %2 = add i32 %1, %c
  %3 = add i32 %2, %d
  %4 = add i32 %3, %e
  %5 = add i32 %4, %f
  %6 = add i32 %5, %g
  %7 = add i32 %6, %h
  %8 = add i32 %7, %i
  ret i32 %8
}

; The operand that is available last is combined last, which shortens the rounds of ciphers.
define i32 @mixed(i32 %late, i32 %a, i32 %b) {
; CHECK-LABEL: @mixed(
; CHECK: [[OLD:%.*]] = xor i32 {{%a, %b|%b, %a}}
; CHECK-NEXT: xor i32 [[OLD]], %2
  %1 = add i32 %late, 1
  %2 = mul i32 %1, %1
  %3 = xor i32 %2, %a
  %4 = xor i32 %3, %b
  ret i32 %4
}

; The sum ignores the sign of a zero, so that the minimum can wait for the last operand alone.
; CHECK-LABEL: @alignment(
; CHECK: %late = fadd
; CHECK-NEXT: [[EARLY:%.*]] = call float @llvm.kgpu.min.f32(float %a, float %b)
; CHECK-NEXT: [[MIN:%.*]] = call float @llvm.kgpu.min.f32(float [[EARLY]], float %late)
; CHECK: ret float %sum
define float @alignment(float %a, float %b, float %c) {
  %cost = call float @llvm.fabs.f32(float %c)
  %late = fadd float %a, %cost
  %m = call float @llvm.kgpu.min.f32(float %a, float %late)
  %min = call float @llvm.kgpu.min.f32(float %m, float %b)
  %sum = fadd float %min, %cost
  ret float %sum
}

; Here the sign would be visible.
; CHECK-LABEL: @visible(
; CHECK: %m = call float @llvm.kgpu.min.f32(float %a, float %late)
define float @visible(float %a, float %b, float %c) {
  %late = fadd float %a, %c
  %m = call float @llvm.kgpu.min.f32(float %a, float %late)
  %min = call float @llvm.kgpu.min.f32(float %m, float %b)
  ret float %min
}

; CHECK-LABEL: @first_match(
; CHECK: [[FIRST:%.*]] = select i1 %found, i32 %x, i32 %y
; CHECK-NEXT: select i1 %late, i32 [[FIRST]], i32 %y
define i32 @first_match(i1 %found, i32 %x, i32 %y, i32 %z) {
  %sum = add i32 %z, %y
  %late = icmp sgt i32 %sum, 7
  %both = and i1 %found, %late
  %r = select i1 %both, i32 %x, i32 %y
  ret i32 %r
}

declare float @llvm.fabs.f32(float)
declare float @llvm.kgpu.min.f32(float, float)
