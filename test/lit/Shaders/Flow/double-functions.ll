; Double-precision functions besides arithmetic, with edge cases: each work-item counts
; the wrong results.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader -O0 --head=%heads/compute.ll %s | FileCheck %s
; The target's own intrinsics return the same.
; RUN: sed "s/llvm.rint/llvm.kgpu.roundne/; s/llvm.round\./llvm.kgpu.roundaz./; s/llvm.ceil/llvm.kgpu.fceil/" %s >%t.1.ll
; RUN: sed "s/llvm.\(floor\|trunc\)/llvm.kgpu.\1/; s/llvm.\(min\|max\)num/llvm.kgpu.\1/" %t.1.ll >%t.2.ll
; RUN: %compute %t.2.ll | FileCheck %s
; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 0

; Returns 0, which isn't known at compile time.
define internal i64 @zero() alwaysinline {
  %x = call float @source(i32 0)
  %bits = bitcast float %x to i32
  %zero = zext i32 %bits to i64
  ret i64 %zero
}

define internal i32 @check(i32 %wrong, double %result, i64 %expected) alwaysinline {
  %bits = bitcast double %result to i64
  %differs = icmp ne i64 %bits, %expected
  %one = zext i1 %differs to i32
  %sum = add i32 %wrong, %one
  ret i32 %sum
}

define void @main() {
  %zero = call i64 @zero()
  ; rint(2.5) = 2.0
  %b3.0 = xor i64 %zero, 4612811918334230528
  %x3.0 = bitcast i64 %b3.0 to double
  %r3 = call double @llvm.rint.f64(double %x3.0)
  %w3 = call i32 @check(i32 0, double %r3, i64 4611686018427387904)
  ; floor(-2.5) = -3.0
  %b5.0 = xor i64 %zero, -4610560118520545280
  %x5.0 = bitcast i64 %b5.0 to double
  %r5 = call double @llvm.floor.f64(double %x5.0)
  %w5 = call i32 @check(i32 %w3, double %r5, i64 -4609434218613702656)
  ; round(-2.5) = -3.0
  %b9.0 = xor i64 %zero, -4610560118520545280
  %x9.0 = bitcast i64 %b9.0 to double
  %r9 = call double @llvm.round.f64(double %x9.0)
  %w9 = call i32 @check(i32 %w5, double %r9, i64 -4609434218613702656)
  ; rint(3.5) = 4.0
  %b13.0 = xor i64 %zero, 4615063718147915776
  %x13.0 = bitcast i64 %b13.0 to double
  %r13 = call double @llvm.rint.f64(double %x13.0)
  %w13 = call i32 @check(i32 %w9, double %r13, i64 4616189618054758400)
  ; floor(-0.25) = -1.0
  %b15.0 = xor i64 %zero, -4625196817309499392
  %x15.0 = bitcast i64 %b15.0 to double
  %r15 = call double @llvm.floor.f64(double %x15.0)
  %w15 = call i32 @check(i32 %w13, double %r15, i64 -4616189618054758400)
  ; ceil(-0.25) = -0.0
  %b16.0 = xor i64 %zero, -4625196817309499392
  %x16.0 = bitcast i64 %b16.0 to double
  %r16 = call double @llvm.ceil.f64(double %x16.0)
  %w16 = call i32 @check(i32 %w15, double %r16, i64 -9223372036854775808)
  ; trunc(-0.25) = -0.0
  %b17.0 = xor i64 %zero, -4625196817309499392
  %x17.0 = bitcast i64 %b17.0 to double
  %r17 = call double @llvm.trunc.f64(double %x17.0)
  %w17 = call i32 @check(i32 %w16, double %r17, i64 -9223372036854775808)
  ; round(0.49999999999999994) = 0.0
  %b24.0 = xor i64 %zero, 4602678819172646911
  %x24.0 = bitcast i64 %b24.0 to double
  %r24 = call double @llvm.round.f64(double %x24.0)
  %w24 = call i32 @check(i32 %w17, double %r24, i64 0)
  ; ceil(4503599627370495.5) = 4503599627370496.0
  %b26.0 = xor i64 %zero, 4841369599423283199
  %x26.0 = bitcast i64 %b26.0 to double
  %r26 = call double @llvm.ceil.f64(double %x26.0)
  %w26 = call i32 @check(i32 %w24, double %r26, i64 4841369599423283200)
  ; trunc(-1e+300) = -1e+300
  %b32.0 = xor i64 %zero, -128383115725867620
  %x32.0 = bitcast i64 %b32.0 to double
  %r32 = call double @llvm.trunc.f64(double %x32.0)
  %w32 = call i32 @check(i32 %w26, double %r32, i64 -128383115725867620)
  ; maxnum(1.0, -2.0) = 1.0
  %b36.0 = xor i64 %zero, 4607182418800017408
  %x36.0 = bitcast i64 %b36.0 to double
  %b36.1 = xor i64 %zero, -4611686018427387904
  %x36.1 = bitcast i64 %b36.1 to double
  %r36 = call double @llvm.maxnum.f64(double %x36.0, double %x36.1)
  %w36 = call i32 @check(i32 %w32, double %r36, i64 4607182418800017408)
  ; minnum(nan, 3.0) = 3.0
  %b37.0 = xor i64 %zero, 9221120237041090560
  %x37.0 = bitcast i64 %b37.0 to double
  %b37.1 = xor i64 %zero, 4613937818241073152
  %x37.1 = bitcast i64 %b37.1 to double
  %r37 = call double @llvm.minnum.f64(double %x37.0, double %x37.1)
  %w37 = call i32 @check(i32 %w36, double %r37, i64 4613937818241073152)
  ; fma(1.0000000000000002, 0.9999999999999998, -1.0) = -4.930380657631324e-32
  %b40.0 = xor i64 %zero, 4607182418800017409
  %x40.0 = bitcast i64 %b40.0 to double
  %b40.1 = xor i64 %zero, 4607182418800017406
  %x40.1 = bitcast i64 %b40.1 to double
  %b40.2 = xor i64 %zero, -4616189618054758400
  %x40.2 = bitcast i64 %b40.2 to double
  %r40 = call double @llvm.fma.f64(double %x40.0, double %x40.1, double %x40.2)
  %w40 = call i32 @check(i32 %w37, double %r40, i64 -5084563979301289984)
  ; fma(2.409919865102884e-181, 3.2802129431479926e-142, -5e-324) = 7.4e-323
  %b42.0 = xor i64 %zero, 1905022642377719808
  %x42.0 = bitcast i64 %b42.0 to double
  %b42.1 = xor i64 %zero, 2490490593935884288
  %x42.1 = bitcast i64 %b42.1 to double
  %b42.2 = xor i64 %zero, -9223372036854775807
  %x42.2 = bitcast i64 %b42.2 to double
  %r42 = call double @llvm.fma.f64(double %x42.0, double %x42.1, double %x42.2)
  %w42 = call i32 @check(i32 %w40, double %r42, i64 15)
  ; fma(10.89113985672537, 7.093707471973019, -77.25856017995592) = -3.675476567516857e-15
  %b44.0 = xor i64 %zero, 4622320784729806942
  %x44.0 = bitcast i64 %b44.0 to double
  %b44.1 = xor i64 %zero, 4619672823009251152
  %x44.1 = bitcast i64 %b44.1 to double
  %b44.2 = xor i64 %zero, -4588235032061067943
  %x44.2 = bitcast i64 %b44.2 to double
  %r44 = call double @llvm.fma.f64(double %x44.0, double %x44.1, double %x44.2)
  %w44 = call i32 @check(i32 %w42, double %r44, i64 -4832206779718975168)
  ; fma(-10.892665204542777, -3.4245461142797824, -3.730243430036756e+16) = -3.730243430036752e+16
  %b48.0 = xor i64 %zero, -4601050393430486106
  %x48.0 = bitcast i64 %b48.0 to double
  %b48.1 = xor i64 %zero, -4608478225752666646
  %x48.1 = bitcast i64 %b48.1 to double
  %b48.2 = xor i64 %zero, -4368332433889205671
  %x48.2 = bitcast i64 %b48.2 to double
  %r48 = call double @llvm.fma.f64(double %x48.0, double %x48.1, double %x48.2)
  %w48 = call i32 @check(i32 %w44, double %r48, i64 -4368332433889205676)
  %f = uitofp i32 %w48 to float
  call void @result(float %f)
  ret void
}

declare double @llvm.floor.f64(double)
declare double @llvm.ceil.f64(double)
declare double @llvm.trunc.f64(double)
declare double @llvm.rint.f64(double)
declare double @llvm.round.f64(double)
declare double @llvm.minnum.f64(double, double)
declare double @llvm.maxnum.f64(double, double)
declare double @llvm.fma.f64(double, double, double)
