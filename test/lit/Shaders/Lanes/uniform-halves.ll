; The scalar unit has 16-bit instructions, too. It can execute uniform code from one
; side of a branch before the branch, if that is more than one instruction.
; RUN: %compute %s | FileCheck %s
; RUN: %compute --set=28=1 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --set=28=1 --trace %s | FileCheck %s --check-prefix=CODE
; CODE: xor.b hur
; CODE: shr.b hur

; CHECK:      dst[0] = 5
; CHECK-NEXT: dst[1] = 37
; CHECK-NEXT: dst[63] = 103
; CHECK-NEXT: dst[64] = 73
; CHECK-NEXT: dst[127] = 215

define void @main() {
  %i = call i32 @item()
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %g = trunc i32 %group to i16
  %a = shl i16 %g, 3
  %b = add i16 %a, 7
  %c = xor i16 %b, 21
  %d = and i16 %c, 255
  %e = mul i16 %d, 3
  %odd = and i32 %i, 1
  %is = icmp eq i32 %odd, 0
  br i1 %is, label %x, label %y
x:
  %f = lshr i16 %d, 1
  %h = add i16 %f, 9
  %h2 = xor i16 %h, 5
  br label %y
y:
  %p = phi i16 [ %e, %0 ], [ %h2, %x ]
  %l = trunc i32 %i to i16
  %q = add i16 %l, %p
  %r = xor i16 %q, %c
  %z = uitofp i16 %r to float
  call void @result(float %z)
  ret void
}
