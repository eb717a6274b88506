; The results of a preamble may be halves, 16-bit or 64-bit integers, or booleans: they
; are the same as without a preamble.
; RUN: %compute %s | FileCheck %s
; RUN: %compute --set=34=0 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE
; CODE:     sqrt
; CODE:     shpe
; CODE-NOT: sqrt
; CODE:     end

; CHECK:      dst[0] = 1.03964e+06
; CHECK-NEXT: dst[1] = 1.03964e+06
; CHECK-NEXT: dst[63] = 1.0399e+06
; CHECK-NEXT: dst[64] = 1.03991e+06
; CHECK-NEXT: dst[127] = 1.04017e+06

define void @main() {
  %i = call i32 @item()
  %s = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %h = fptrunc float %s to half
  %h2 = fmul half %h, %h
  %h3 = fadd half %h2, 0xH3C00
  %r = call half @llvm.sqrt.f16(half %h3)
  %big = fcmp ogt half %r, 0xH4000
  %x = uitofp i32 %i to half
  %y = fmul half %x, %r
  %z = select i1 %big, half %y, half %x
  %n = fptosi float %s to i32
  %q = sdiv i32 100, %n
  %q16 = trunc i32 %q to i16
  %qq = mul i16 %q16, %q16
  %l = sext i16 %qq to i64
  %m = mul i64 %l, 1000000007
  %i64 = zext i32 %i to i64
  %o = xor i64 %m, %i64
  %o2 = lshr i64 %o, 20
  %o3 = trunc i64 %o2 to i32
  %of = uitofp i32 %o3 to float
  %i16 = trunc i32 %i to i16
  %w = add i16 %qq, %i16
  %wf = uitofp i16 %w to float
  %f = fpext half %z to float
  %g = fadd float %f, %of
  %k = fadd float %g, %wf
  call void @result(float %k)
  ret void
}
declare half @llvm.sqrt.f16(half)
