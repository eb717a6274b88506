; Strength reduction: replaces operations with cheaper ones.
; RUN: kclc-opt -run=KGPUOptimize %s | FileCheck %s
target triple = "kgpu"

; CHECK-LABEL: @products(
; CHECK: call i32 @llvm.kgpu.umul16(i16 %h, i16 1000)
; CHECK: %[[T:.*]] = trunc i32 %x to i16
; CHECK: call i32 @llvm.kgpu.umul16(i16 %[[T]], i16 %h)
; CHECK: call i32 @llvm.kgpu.mul16(i16 %h, i16 -3)
define void @products(i32 %x, i16 %h, i32* %p) {
  %z = zext i16 %h to i32
  %s = sext i16 %h to i32
  %x16 = and i32 %x, 65535
  %a = mul i32 %z, 1000
  %b = mul i32 %x16, %z
  %c = mul i32 %s, -3
  store volatile i32 %a, i32* %p
  store volatile i32 %b, i32* %p
  store volatile i32 %c, i32* %p
  ret void
}

; CHECK-LABEL: @mask(
; CHECK-NEXT: %r = call i32 @llvm.kgpu.mgen(i32 %n, i32 %at)
; CHECK-NEXT: ret i32 %r
define i32 @mask(i32 %n, i32 %at) {
  %p = shl i32 1, %n
  %m = add i32 %p, -1
  %r = shl i32 %m, %at
  ret i32 %r
}

; CHECK-LABEL: @quotients(
; CHECK: call float @llvm.kgpu.rcp.f32(float %x)
; CHECK: %[[N:.*]] = call float @llvm.kgpu.absneg.f32(float %x, i32 1)
; CHECK: call float @llvm.kgpu.rcp.f32(float %[[N]])
; CHECK: fmul float %x, 0x3F91111120000000
define void @quotients(float %x, float* %p) {
  %a = fdiv float 1.0, %x
  %b = fdiv float -1.0, %x
  %c = fdiv float %x, 60.0
  store volatile float %a, float* %p
  store volatile float %b, float* %p
  store volatile float %c, float* %p
  ret void
}

; An addition of zero may still flush a denormal number.
; CHECK-LABEL: @zeros(
; CHECK: fadd float %x, -0.000000e+00
; CHECK: %[[M:.*]] = fmul float %x, %x
; CHECK-NEXT: store volatile float %[[M]]
; CHECK: fadd float %[[M]], 0.000000e+00
define void @zeros(float %x, float* %p) {
  %a = fadd float %x, -0.0
  store volatile float %a, float* %p
  %m = fmul float %x, %x
  %b = fadd float %m, -0.0
  store volatile float %b, float* %p
  %c = fadd float %m, 0.0
  store volatile float %c, float* %p
  ret void
}

; The comparison uses half of %n, which the loop needs in any case.
; CHECK-LABEL: @halves(
; CHECK: %half = lshr i32 %n, 1
; CHECK: icmp ult i32 %half, 2
define void @halves(i32 %count, i32* %p) {
entry:
  br label %loop
loop:
  %n = phi i32 [ %count, %entry ], [ %half, %loop ]
  %half = lshr i32 %n, 1
  store volatile i32 %half, i32* %p
  %last = icmp ult i32 %n, 4
  br i1 %last, label %end, label %loop
end:
  ret void
}

; That doesn't work for an odd limit, since 2 and 3 have the same half.
; CHECK-LABEL: @odd_limit(
; CHECK: icmp ult i32 %n, 3
define void @odd_limit(i32 %count, i32* %p) {
entry:
  br label %loop
loop:
  %n = phi i32 [ %count, %entry ], [ %half, %loop ]
  %half = lshr i32 %n, 1
  store volatile i32 %half, i32* %p
  %last = icmp ult i32 %n, 3
  br i1 %last, label %end, label %loop
end:
  ret void
}

; A test of no bits is always true. At -O0, no pass has simplified it.
; CHECK-LABEL: @no_bits(
; CHECK: icmp eq i32 %none, 0
define i1 @no_bits(i32 %x) {
  %none = and i32 %x, 0
  %is = icmp eq i32 %none, 0
  ret i1 %is
}

; A conditional product is added before the select, so that both become a multiply-add. An addition
; of 0.0 has to remain, since it changes -0.0.
; CHECK-LABEL: @chosen_products(
; CHECK: %[[P:.*]] = fmul float %a, %b
; CHECK: %[[S:.*]] = fadd float %sum, %[[P]]
; CHECK: select i1 %c, float %sum, float %[[S]]
; CHECK: %[[Z:.*]] = select i1 %c, float 0.000000e+00
; CHECK: fadd float %sum, %[[Z]]
define void @chosen_products(i1 %c, float %a, float %b, float %sum, float* %p) {
  %ab = fmul float %a, %b
  %x = select i1 %c, float -0.0, float %ab
  %s = fadd float %sum, %x
  store volatile float %s, float* %p
  %aa = fmul float %a, %a
  %y = select i1 %c, float 0.0, float %aa
  %t = fadd float %sum, %y
  store volatile float %t, float* %p
  ret void
}

; Tests for multiples of a constant need no division.
; CHECK-LABEL: @multiple(
; CHECK: %[[P:.*]] = mul i32 %x, -1431655765
; CHECK-NEXT: icmp ugt i32 %[[P]], 1431655765
; CHECK-NEXT: ret
define i1 @multiple(i32 %x) {
  %r = urem i32 %x, 3
  %c = icmp ne i32 %r, 0
  ret i1 %c
}

; InstCombine turns (1 << n) - 1 into this. If the mask is used by an AND, the complement remains,
; since the AND includes it.
; CHECK-LABEL: @lowest_bits(
; CHECK: %mask = call i32 @llvm.kgpu.mgen(i32 %n, i32 0)
; CHECK: call i32 @llvm.kgpu.mgen(i32 15, i32 %n)
; CHECK: %selects = xor i32
define void @lowest_bits(i32 %x, i32 %n, i32* %p) {
  %amount = and i32 %n, 31
  %power = shl nsw i32 -1, %amount
  %mask = xor i32 %power, -1
  store volatile i32 %mask, i32* %p
  %all = shl i32 -1, 15
  %fifteen = xor i32 %all, -1
  %moved = shl i32 %fifteen, %amount
  store volatile i32 %moved, i32* %p
  %other = shl i32 -1, %x
  %selects = xor i32 %other, -1
  %low = and i32 %n, %selects
  store volatile i32 %low, i32* %p
  ret void
}

; A mask and the OR will be a single instruction, unless it would have to read
; constant registers: these contain the arguments of kernels and large masks.
; CHECK-LABEL: @masked(
; CHECK: or i32
; CHECK: add nuw nsw i32
; CHECK: add nuw nsw i32
define void @masked(i32 %n, i32* %p) {
  %x = load volatile i32, i32* %p
  %y = load volatile i32, i32* %p
  %high = and i32 %x, 65280
  %low = and i32 %y, 255
  %both = or i32 %high, %low
  store volatile i32 %both, i32* %p
  %argument = and i32 %n, 255
  %with_argument = or i32 %high, %argument
  store volatile i32 %with_argument, i32* %p
  %middle = and i32 %y, 16711680
  %large = or i32 %high, %middle
  store volatile i32 %large, i32* %p
  ret void
}

; The second condition only had to exclude loads where the first one is false.
; CHECK-LABEL: @absorbed(
; CHECK-NEXT: [[R:%.*]] = and i1 %a, %b
; CHECK-NEXT: ret i1 [[R]]
define i1 @absorbed(i1 %a, i1 %b) {
  %not = xor i1 %a, true
  %or = or i1 %not, %b
  %r = and i1 %a, %or
  ret i1 %r
}
