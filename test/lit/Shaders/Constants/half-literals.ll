; The constants of shaders have 32 bits each, so 16-bit literals remain in moves.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE --implicit-check-not=hc
; CODE: mad.f16

; CHECK:      dst[0] = 3
; CHECK-NEXT: dst[1] = 126
; CHECK-NEXT: dst[63] = 7764
; CHECK-NEXT: dst[64] = 7888
; CHECK-NEXT: dst[127] = 15640


define void @main() {
  %i = call i32 @item()
  %s = mul i32 %i, 77
  %t = trunc i32 %s to i16
  %h = sitofp i16 %t to half
  %q = fmul half %h, 0xH3E66
  %p = fadd half %q, 0xH4233
  %m = fptosi half %p to i16
  %z = zext i16 %m to i32
  %f = uitofp i32 %z to float
  call void @result(float %f)
  ret void
}
