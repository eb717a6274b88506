; The halves of a word are in the register of the word, if half and full registers share
; one pool: with the option, no copies are needed. The word itself is live until the
; end.
; RUN: %compute --set=29=1 --options=-enable-full-half-aliasing %s | FileCheck %s
; RUN: run-shader --chip=0x44021400 --set=29=1 --trace --options=-enable-full-half-aliasing --head=%heads/compute.ll %s | FileCheck --check-prefix=SHARED %s

; CHECK:      dst[0] = 3
; CHECK-NEXT: dst[1] = 7
; SHARED-NOT: {{mov.u32u16|shr}}

define void @main() {
  %i = call i32 @item()
  %steps = mul i32 %i, 67109888
  %word = add i32 %steps, 1006649344
  %l = trunc i32 %word to i16
  %low = bitcast i16 %l to half
  %shifted = lshr i32 %word, 16
  %h = trunc i32 %shifted to i16
  %high = bitcast i16 %h to half
  %sum = fadd half %low, %high
  %wide = fpext half %sum to float
  %bit = and i32 %word, 1024
  %odd = icmp ne i32 %bit, 0
  %one = uitofp i1 %odd to float
  %result = fadd float %wide, %one
  call void @result(float %result)
  ret void
}
