; Fuses multiplications and additions of floats.
; RUN: kclc-opt -run=KGPUISelPrepare %s | FileCheck %s
; RUN: kclc-llc -stop-after=KGPUISelPrepare %s | FileCheck %s --check-prefix=CHAIN

@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK-LABEL: @sum(
; CHECK-NEXT: %s = call float @llvm.kgpu.mad.f32(float %x, float %y, float %z)
; CHECK-NEXT: ret float %s
define float @sum(float %x, float %y, float %z) {
  %m = fmul float %x, %y
  %s = fadd float %m, %z
  ret float %s
}

; CHECK-LABEL: @differences(
; CHECK-NEXT: [[NEG:%.*]] = call float @llvm.kgpu.absneg.f32(float %z, i32 1)
; CHECK-NEXT: [[A:%.*]] = call float @llvm.kgpu.mad.f32(float %x, float %y, float [[NEG]])
; CHECK-NEXT: call float @llvm.kgpu.mad.f32(float -3.000000e+00, float [[A]], float %z)
define float @differences(float %x, float %y, float %z) {
  %m = fmul float %x, %y
  %a = fsub float %m, %z
  %n = fmul float %a, 3.0
  %b = fsub float %z, %n
  ret float %b
}

; One instruction adds and scales by 2 or 0.5.
; CHECK-LABEL: @scaled(
; CHECK-NEXT: [[A:%.*]] = call float @llvm.kgpu.add.mul2(float %x, float 1.500000e+00)
; CHECK-NEXT: [[N:%.*]] = call float @llvm.kgpu.absneg.f32(float [[A]], i32 1)
; CHECK-NEXT: call float @llvm.kgpu.add.div2(float [[N]], float 2.000000e+00)
define float @scaled(float %x) {
  %m = fmul float %x, 2.0
  %a = fadd float %m, 3.0
  %n = fmul float %a, 0.5
  %b = fsub float 1.0, %n
  ret float %b
}

; An argument may be denormal, so one of these operations has to remain to flush it.
; CHECK-LABEL: @identities(
; CHECK-NEXT: [[C:%.*]] = fmul float %x, 1.000000e+00
; CHECK-NEXT: [[N:%.*]] = call float @llvm.kgpu.absneg.f32(float [[C]], i32 1)
; CHECK-NEXT: store float [[C]]
; CHECK-NEXT: ret float [[N]]
define float @identities(float %x, float* %p) {
  %a = fadd float %x, -0.0
  %b = fsub float %a, 0.0
  %c = fmul float %b, 1.0
  %d = fmul float %c, -1.0
  store float %c, float* %p
  ret float %d
}

; CHECK-LABEL: @distributes(
; CHECK-NEXT: %b = call reassoc float @llvm.kgpu.mad.f32(float 3.000000e+00, float %x, float 6.000000e+00)
; CHECK-NEXT: %s = fadd reassoc float %x, 1.000000e+00
; CHECK-NEXT: %n = fmul reassoc float %s, 0x4029FAC720000000
define float @distributes(float %x) {
  %a = fadd reassoc float %x, 2.0
  %b = fmul reassoc float %a, 3.0
  %s = fadd reassoc float %x, 1.0
  %n = fmul reassoc float %s, 0x4029FAC720000000
  %r = fdiv float %b, %n
  ret float %r
}

; %z is added first, so that the last product is fused, too.
; CHAIN-LABEL: @chain(
; CHAIN-NEXT: [[A:%.*]] = call reassoc float @llvm.kgpu.mad.f32(float %x, float %x, float %z)
; CHAIN-NEXT: %s = call reassoc float @llvm.kgpu.mad.f32(float %x, float %y, float [[A]])
; CHAIN-NEXT: ret float %s
define float @chain(float %x, float %y, float %z) {
  %m = fmul reassoc float %x, %y
  %n = fmul reassoc float %x, %x
  %a = fadd reassoc float %n, %m
  %s = fadd reassoc float %a, %z
  ret float %s
}

; The same if %z is the result of another call, and the sum has several uses.
; CHAIN-LABEL: @readtwice(
; CHAIN-NEXT: %z = call float @llvm.fabs.f32(float %w)
; CHAIN-NEXT: [[A:%.*]] = call reassoc float @llvm.kgpu.mad.f32(float %x, float %x, float %z)
; CHAIN-NEXT: %s = call reassoc float @llvm.kgpu.mad.f32(float %x, float %y, float [[A]])
; CHAIN-NEXT: store
define float @readtwice(float %w, float %x, float %y, float* %p) {
  %z = call float @llvm.fabs.f32(float %w)
  %m = fmul reassoc float %x, %y
  %n = fmul reassoc float %x, %x
  %a = fadd reassoc float %n, %m
  %s = fadd reassoc float %z, %a
  store float %s, float* %p
  ret float %s
}

; 0 - (0 + -0) is 0, and not -0, so the second subtraction isn't reassociated.
; CHAIN-LABEL: @signs(
; CHAIN: [[X:%.*]] = call reassoc nsz float @llvm.kgpu.absneg.f32(float %x, i32 1)
; CHAIN: [[A:%.*]] = call reassoc nsz float @llvm.kgpu.mad.f32(float %x, float [[X]], float %z)
; CHAIN: call reassoc nsz float @llvm.kgpu.mad.f32(float {{.*}}, float %y, float [[A]])
; CHAIN: fsub reassoc float %z
define float @signs(float %x, float %y, float %z, float* %p) {
  %m = fmul reassoc float %x, %y
  %n = fmul reassoc float %x, %x
  %a = fadd reassoc float %n, %m
  %s = fsub reassoc nsz float %z, %a
  store float %s, float* %p
  %k = fmul reassoc float %y, %y
  %l = fmul reassoc float %x, %y
  %b = fadd reassoc float %k, %l
  %t = fsub reassoc float %z, %b
  ret float %t
}

; Not fused: the products are available before the square root, and fill its latency.
; CHAIN-LABEL: @late(
; CHAIN: fadd reassoc float %r
define float @late(float %x, float %y, float %z) {
  %f = fadd float %x, %y
  %r = call float @llvm.sqrt.f32(float %f)
  %m = fmul reassoc float %f, %y
  %n = fmul reassoc float %x, %x
  %a = fadd reassoc float %n, %m
  %s = fadd reassoc float %r, %a
  ret float %s
}

; A chain of four dependent products is long enough: the next two start a separate one.
; CHAIN-LABEL: @beside(
; CHAIN-COUNT-5: @llvm.kgpu.mad
; CHAIN-NEXT: fadd reassoc float
; CHAIN-NEXT: ret
define float @beside(float %x, float %y, float %z) {
  %a = fmul reassoc float %x, %x
  %b = fmul reassoc float %x, %y
  %ab = fadd reassoc float %a, %b
  %s = fadd reassoc float %z, %ab
  %c = fmul reassoc float %y, %y
  %d = fmul reassoc float %x, %z
  %cd = fadd reassoc float %c, %d
  %t = fadd reassoc float %s, %cd
  %e = fmul reassoc float %y, %z
  %f = fmul reassoc float %z, %z
  %ef = fadd reassoc float %e, %f
  %u = fadd reassoc float %t, %ef
  ret float %u
}

declare float @llvm.fabs.f32(float)
declare float @llvm.sqrt.f32(float)
