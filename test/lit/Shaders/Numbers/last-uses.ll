; A driver may request marks on the last uses of registers. Halves that share the
; storage of a full register are live as long as the full register.
; RUN: run-shader --chip=0x44021400 --set=109=1 --set=29=1 --options=-enable-full-half-aliasing --head=%heads/compute.ll --assembly %s | FileCheck %s

; CHECK:      add.f r{{.*}}, hr1.z, hr1.w;
; CHECK-NEXT: xor.b r{{.*}}, (last)r0.w, (last)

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
  %bits = bitcast float %wide to i32
  %mixed = xor i32 %word, %bits
  %result = uitofp i32 %mixed to float
  call void @result(float %result)
  ret void
}
