; Lowers 64-bit integer divisions to library calls, and floating-point divisions to reciprocals.
; RUN: kclc-opt -run=kgpu-replace-idiv,kgpu-replace-fdiv %s | FileCheck %s

; The quotient and the remainder of the same operands need only one call.
; CHECK-LABEL: @both
; CHECK:      %[[Q:.*]] = call i64 @_Z6__idivll(i64 %x, i64 %y)
; CHECK-NEXT: %[[P:.*]] = mul i64 %[[Q]], %y
; CHECK-NEXT: sub i64 %x, %[[P]]
; CHECK-NOT:  call
define i64 @both(i64 %x, i64 %y) {
  %r = srem i64 %x, %y
  %q = sdiv i64 %x, %y
  %s = xor i64 %q, %r
  ret i64 %s
}

; CHECK-LABEL: @vector
; CHECK:         call i64 @_Z6__iremmm
; CHECK:         call i64 @_Z6__iremmm
define <2 x i64> @vector(<2 x i64> %x, <2 x i64> %y) {
  %r = urem <2 x i64> %x, %y
  ret <2 x i64> %r
}

; CHECK-LABEL: @both_of_vectors
; CHECK-COUNT-2: call i64 @_Z6__idivll
; CHECK-NOT:   call
; CHECK:       %[[P:.*]] = mul <2 x i64> %{{.*}}, %y
; CHECK-NEXT:  sub <2 x i64> %x, %[[P]]
; CHECK-NOT:   call
define <2 x i64> @both_of_vectors(<2 x i64> %x, <2 x i64> %y) {
  %q = sdiv <2 x i64> %x, %y
  %r = srem <2 x i64> %x, %y
  %s = xor <2 x i64> %q, %r
  ret <2 x i64> %s
}

; The code generator expands 32-bit divisions.
; CHECK-LABEL: @narrow
; CHECK:         sdiv i32
define i32 @narrow(i32 %x, i32 %y) {
  %r = sdiv i32 %x, %y
  ret i32 %r
}

; CHECK-LABEL: @float
; CHECK:         %[[A:.*]] = call float @llvm.fabs.f32(float %y)
; CHECK:         fcmp ogt float %[[A]], 0x45F0000000000000
; CHECK:         %[[F:.*]] = select
; CHECK-DAG:     %[[X:.*]] = fmul float %x, %[[F]]
; CHECK-DAG:     %[[Y:.*]] = fmul float %y, %[[F]]
; CHECK:         %[[R:.*]] = call float @llvm.kgpu.rcp.f32(float %[[Y]])
; CHECK:         fmul float %[[X]], %[[R]]
define float @float(float %x, float %y) {
  %r = fdiv float %x, %y
  ret float %r
}

; If the divisor is known to be small, or the program allows less precision, the operands aren't
; scaled. Reciprocals are left to the code generator.
; CHECK-LABEL: @careless
; CHECK:         fdiv float 1.000000e+00, %y
; CHECK-NOT:     fcmp
; CHECK:         call contract float @llvm.kgpu.rsq.f32(float %y)
; CHECK-NOT:     fcmp
; CHECK:         ret
define float @careless(float %x, float %y, i32 %i) {
  %a = fdiv float 1.0, %y
  %b = fdiv arcp float %x, %y
  %f = sitofp i32 %i to float
  %c = fdiv float %x, %f
  %q = call float @llvm.sqrt.f32(float %y)
  %d = fdiv contract float %x, %q
  %s = fadd float %a, %b
  %t = fadd float %c, %d
  %u = fadd float %s, %t
  ret float %u
}
declare float @llvm.sqrt.f32(float)

; The sum is known to be far below the largest float, the square isn't.
; CHECK-LABEL: @bounded
; CHECK-NOT:     fcmp
; CHECK:         ret
; CHECK-LABEL: @square
; CHECK:         fcmp
define float @bounded(float %x, float %y, i32 %i) {
  %q = call float @llvm.sqrt.f32(float %y)
  %f = sitofp i32 %i to float
  %p = fmul float %f, 0x3FB99999A0000000
  %s = fadd float %q, %p
  %r = fdiv float %x, %s
  ret float %r
}
define float @square(float %x, float %y) {
  %q = call float @llvm.sqrt.f32(float %y)
  %s = fmul float %q, %q
  %r = fdiv float %x, %s
  ret float %r
}
