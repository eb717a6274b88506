; @f0 accesses variables that @main writes, and each function calls the previous one
; twice, so that they can't all be inlined into @main. Each work-item calls @f0 512
; times.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 265
; CHECK-NEXT: dst[1] = 40127
; CHECK-NEXT: dst[63] = 21203

@flag = internal global i8 7
@seed = internal global i32 1
; The first pointer is unused. The second one points to a variable, too.
@unread = internal global i32* @seed
@way = internal global i8* @flag
@sums = internal global <4 x float> <float 0.0, float 0.0, float 2.0, float 0.0>, align 16

define internal i32 @f0(i32 %x) {
  %old = load i32, i32* @seed, align 4
  %product = mul i32 %old, 5
  %new = add i32 %product, %x
  store i32 %new, i32* @seed, align 4
  %count = load i8, i8* @flag, align 1
  %more = add i8 %count, 3
  store i8 %more, i8* @flag, align 1
  %sums = load <4 x float>, <4 x float>* @sums, align 16
  %longer = fadd <4 x float> %sums, <float 0.0, float 0.0, float 0.5, float 0.0>
  store <4 x float> %longer, <4 x float>* @sums, align 16
  ret i32 %old
}
define internal i32 @f1(i32 %x) { %a = call i32 @f0(i32 %x) %b = call i32 @f0(i32 %a) ret i32 %b }
define internal i32 @f2(i32 %x) { %a = call i32 @f1(i32 %x) %b = call i32 @f1(i32 %a) ret i32 %b }
define internal i32 @f3(i32 %x) { %a = call i32 @f2(i32 %x) %b = call i32 @f2(i32 %a) ret i32 %b }
define internal i32 @f4(i32 %x) { %a = call i32 @f3(i32 %x) %b = call i32 @f3(i32 %a) ret i32 %b }
define internal i32 @f5(i32 %x) { %a = call i32 @f4(i32 %x) %b = call i32 @f4(i32 %a) ret i32 %b }
define internal i32 @f6(i32 %x) { %a = call i32 @f5(i32 %x) %b = call i32 @f5(i32 %a) ret i32 %b }
define internal i32 @f7(i32 %x) { %a = call i32 @f6(i32 %x) %b = call i32 @f6(i32 %a) ret i32 %b }
define internal i32 @f8(i32 %x) { %a = call i32 @f7(i32 %x) %b = call i32 @f7(i32 %a) ret i32 %b }
define internal i32 @f9(i32 %x) { %a = call i32 @f8(i32 %x) %b = call i32 @f8(i32 %a) ret i32 %b }
define internal i32 @f10(i32 %x) { %a = call i32 @f9(i32 %x) %b = call i32 @f9(i32 %a) ret i32 %b }
define internal i32 @f11(i32 %x) { %a = call i32 @f10(i32 %x) %b = call i32 @f10(i32 %a) ret i32 %b }
define internal i32 @f12(i32 %x) { %a = call i32 @f11(i32 %x) %b = call i32 @f11(i32 %a) ret i32 %b }
define internal i32 @f13(i32 %x) { %a = call i32 @f12(i32 %x) %b = call i32 @f12(i32 %a) ret i32 %b }
define internal i32 @f14(i32 %x) { %a = call i32 @f13(i32 %x) %b = call i32 @f13(i32 %a) ret i32 %b }
define internal i32 @f15(i32 %x) { %a = call i32 @f14(i32 %x) %b = call i32 @f14(i32 %a) ret i32 %b }
define internal i32 @f16(i32 %x) { %a = call i32 @f15(i32 %x) %b = call i32 @f15(i32 %a) ret i32 %b }
define internal i32 @f17(i32 %x) { %a = call i32 @f16(i32 %x) %b = call i32 @f16(i32 %a) ret i32 %b }
define internal i32 @f18(i32 %x) { %a = call i32 @f17(i32 %x) %b = call i32 @f17(i32 %a) ret i32 %b }
define internal i32 @f19(i32 %x) { %a = call i32 @f18(i32 %x) %b = call i32 @f18(i32 %a) ret i32 %b }
define internal i32 @f20(i32 %x) { %a = call i32 @f19(i32 %x) %b = call i32 @f19(i32 %a) ret i32 %b }
define internal i32 @f21(i32 %x) { %a = call i32 @f20(i32 %x) %b = call i32 @f20(i32 %a) ret i32 %b }
define internal i32 @f22(i32 %x) { %a = call i32 @f21(i32 %x) %b = call i32 @f21(i32 %a) ret i32 %b }
define internal i32 @f23(i32 %x) { %a = call i32 @f22(i32 %x) %b = call i32 @f22(i32 %a) ret i32 %b }
define internal i32 @f24(i32 %x) { %a = call i32 @f23(i32 %x) %b = call i32 @f23(i32 %a) ret i32 %b }

define void @main() {
entry:
  %i = call i32 @item()
  store i32 %i, i32* @seed, align 4
  %many = icmp ugt i32 %i, 1000
  br i1 %many, label %never, label %always
never:
  %large = call i32 @f24(i32 %i)
  br label %end
always:
  %small = call i32 @f9(i32 %i)
  br label %end
end:
  %y = phi i32 [ %large, %never ], [ %small, %always ]
  %low = and i32 %y, 65535
  %at = load i8*, i8** @way, align 4
  %count = load i8, i8* %at, align 1
  %word = zext i8 %count to i32
  %both = add i32 %low, %word
  %f = uitofp i32 %both to float
  %sums = load <4 x float>, <4 x float>* @sums, align 16
  %sum = extractelement <4 x float> %sums, i32 2
  %z = fadd float %f, %sum
  call void @result(float %z)
  ret void
}
