; 32-bit products need fewer instructions if a half
; of an operand is zero, or an operand is constant.
; RUN: kclc-opt -run=KGPUISelPrepare %s | FileCheck %s

@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK-LABEL: @signed(
; CHECK-NEXT: %a = ashr i32 %x, 8
; CHECK-NEXT: call i32 @llvm.kgpu.smul24.i32(i32 %a, i32 -100000)
define i32 @signed(i32 %x) {
  %a = ashr i32 %x, 8
  %m = mul i32 %a, -100000
  ret i32 %m
}

; CHECK-LABEL: @short(
; CHECK-NEXT: %a = lshr i32 %x, 16
; CHECK-NEXT: [[L:%.*]] = call i32 @llvm.kgpu.umull16.i32(i32 %a, i32 %y)
; CHECK-NEXT: call i32 @llvm.kgpu.mmadsh.i32(i32 %a, i32 %y, i32 [[L]])
define i32 @short(i32 %x, i32 %y) {
  %a = lshr i32 %x, 16
  %m = mul i32 %a, %y
  ret i32 %m
}

; CHECK-LABEL: @constants(
; CHECK-NEXT: call i32 @llvm.kgpu.sad.i32(i32 %x, i32 %x, i32 %x, i32 0)
; CHECK-NEXT: [[S:%.*]] = shl i32 %x, 5
; CHECK-NEXT: add i32 [[S]], %x
; CHECK-NEXT: [[T:%.*]] = shl i32 %x, 2
; CHECK-NEXT: sub i32 0, [[T]]
define void @constants(i32 %x, i32* %p) {
  %a = mul i32 %x, 3
  %b = mul i32 %x, 33
  %c = mul i32 %x, -4
  store volatile i32 %a, i32* %p
  store volatile i32 %b, i32* %p
  store volatile i32 %c, i32* %p
  ret void
}

; Values without common bits are combined by a shift and an OR in one instruction.
; CHECK-LABEL: @disjoint(
; CHECK-NEXT: %l = and i32 %x, 7
; CHECK-NEXT: call i32 @llvm.kgpu.shlg.i32.i32(i32 3, i32 %y, i32 %l)
define i32 @disjoint(i32 %x, i32 %y) {
  %l = and i32 %x, 7
  %h = shl i32 %y, 3
  %s = add i32 %h, %l
  ret i32 %s
}

; The constant factor absorbs the shift, if it remains small enough.
; CHECK-LABEL: @shifted(
; CHECK-NEXT: [[L:%.*]] = call i32 @llvm.kgpu.umull16.i32(i32 %x, i32 48)
; CHECK-NEXT: [[M:%.*]] = call i32 @llvm.kgpu.mmadsh.i32(i32 48, i32 %x, i32 [[L]])
; CHECK-NEXT: call i32 @llvm.kgpu.umull16.i32(i32 %x, i32 100)
; CHECK-NEXT: [[N:%.*]] = call i32 @llvm.kgpu.mmadsh
; CHECK-NEXT: [[S:%.*]] = shl i32 [[N]], 2
; CHECK-NEXT: add i32 [[M]], [[S]]
define i32 @shifted(i32 %x) {
  %a = mul i32 %x, 12
  %b = shl i32 %a, 2
  %c = mul i32 %x, 100
  %d = shl i32 %c, 2
  %s = add i32 %b, %d
  ret i32 %s
}

; In a chain of products with small constants, a
; multiplication has less latency than shifts and additions.
; CHECK-LABEL: @hash(
; CHECK: [[A:%.*]] = add i32 %x, %y
; CHECK: [[L:%.*]] = call i32 @llvm.kgpu.umull16.i32(i32 [[A]], i32 31)
; CHECK: call i32 @llvm.kgpu.mmadsh.i32(i32 31, i32 [[A]], i32 [[L]])
define i32 @hash(i32 %x, i32 %y) {
  %a = add i32 %x, %y
  %m = mul i32 %a, 31
  %s = add i32 %m, %x
  ret i32 %s
}

; Factors are known to be narrow from the instructions that define them. That has to be determined
; before those are replaced by intrinsics of the GPU.
; CHECK-LABEL: @bytes(
; CHECK-COUNT-2: call i32 @llvm.kgpu.shrm
; CHECK: %m = call i32 @llvm.kgpu.umul24
; CHECK-NEXT: %square = call i32 @llvm.kgpu.umul24.i32(i32 %m, i32 %m)
; CHECK-NEXT: call i32 @llvm.kgpu.umull16.i32(i32 %square, i32 %b)
define i32 @bytes(i32 %x, i32 %y) {
  %xs = lshr i32 %x, 8
  %a = and i32 %xs, 255
  %ys = lshr i32 %y, 16
  %b = and i32 %ys, 255
  %m = mul i32 %a, %b
  %square = mul i32 %m, %m
  %more = mul i32 %square, %b
  ret i32 %more
}

; Minima, averages and absolute values are narrow, too, and so are their sums.
; CHECK-LABEL: @limits(
; CHECK: call i32 @llvm.kgpu.umul24.i32(i32 %sum, i32 %size)
; CHECK: call i32 @llvm.kgpu.umul24.i32(i32 %positive, i32 %mean)
; CHECK: call i32 @llvm.kgpu.umul24.i32(i32 %three, i32 %three)
define void @limits(i32 %x, i32 %y, i32* %p) {
  %a = call i32 @llvm.kgpu.umin.i32(i32 %x, i32 255)
  %b = and i32 %y, 255
  %sum = add i32 %a, %b
  %d = sub i32 %b, %a
  %size = call i32 @llvm.iabs.i32(i32 %d)
  %m = mul i32 %sum, %size
  store volatile i32 %m, i32* %p
  %positive = call i32 @llvm.kgpu.imax.i32(i32 %d, i32 0)
  %mean = call i32 @llvm.kgpu.uadd.shr.i32(i32 %a, i32 %b)
  %n = mul i32 %positive, %mean
  store volatile i32 %n, i32* %p
  %three = call i32 @llvm.kgpu.sad.i32(i32 %a, i32 %b, i32 %mean, i32 0)
  %q = mul i32 %three, %three
  store volatile i32 %q, i32* %p
  ret void
}
declare i32 @llvm.kgpu.umin.i32(i32, i32)
declare i32 @llvm.kgpu.imax.i32(i32, i32)
declare i32 @llvm.iabs.i32(i32)
declare i32 @llvm.kgpu.uadd.shr.i32(i32, i32)
declare i32 @llvm.kgpu.sad.i32(i32, i32, i32, i32)

; If the product is truncated later, the high bits of the factors don't matter. The addition loses
; nuw and nsw, since those bits may have prevented an overflow.
; CHECK-LABEL: @cut(
; CHECK-NEXT: %m = call i32 @llvm.kgpu.umul24.i32(i32 %x, i32 %y)
; CHECK-NEXT: %s = add i32 %m, 13849
; CHECK-NEXT: and i32 %s, 65535
define i32 @cut(i32 %x, i32 %y) {
  %m = mul nuw i32 %x, %y
  %s = add nuw nsw i32 %m, 13849
  %low = and i32 %s, 65535
  ret i32 %low
}

; They matter if the sum is also shifted to the right, or used as a shift amount.
; CHECK-LABEL: @also_high(
; CHECK-NOT: umul24
; CHECK: ret
define i32 @also_high(i32 %x, i32 %y, i32* %p) {
  %m = mul i32 %x, %y
  %s = add i32 %m, %y
  %low = and i32 %s, 65535
  store volatile i32 %low, i32* %p
  %high = lshr i32 %s, 16
  store volatile i32 %high, i32* %p
  %n = mul i32 %y, %y
  %power = shl i32 %x, %n
  %cut = and i32 %power, 255
  ret i32 %cut
}
