; Integers of widths that the GPU lacks are emulated in wider
; ones. The additional bits must not affect the result.
; RUN: kclc-opt -run=KGPUScalarization,KGPUEmulate,instsimplify %s | FileCheck %s

; CHECK-LABEL: @narrow(
; CHECK-NOT: i24
; CHECK: [[S:%.*]] = add i32 %x, %y
; CHECK: [[C:%.*]] = and i32 [[S]], 16777215
; CHECK: [[Q:%.*]] = lshr i32 [[C]], 3
; CHECK: [[L:%.*]] = shl i32 [[Q]], 8
; CHECK: [[A:%.*]] = ashr i32 [[L]], 8
; CHECK: icmp slt i32 [[A]], -2
define i1 @narrow(i32 %x, i32 %y) {
  %a = trunc i32 %x to i24
  %b = trunc i32 %y to i24
  %s = add nuw i24 %a, %b
  %q = lshr i24 %s, 3
  %r = icmp slt i24 %q, -2
  ret i1 %r
}

; The sum of all values of an induction variable, n * (n - 1) / 2.
; CHECK-LABEL: @sum(
; CHECK-NOT: i33
; CHECK: ret i32
define i32 @sum(i32 %n) {
  %a = zext i32 %n to i33
  %b = add i33 %a, -1
  %c = mul i33 %a, %b
  %d = lshr i33 %c, 1
  %e = trunc i33 %d to i32
  ret i32 %e
}

; CHECK-LABEL: @long_sum(
; CHECK-NOT: i65
; CHECK: ret i64
define i64 @long_sum(i64 %n) {
  %a = zext i64 %n to i65
  %b = add i65 %a, -1
  %c = mul i65 %a, %b
  %d = lshr i65 %c, 1
  %e = trunc i65 %d to i64
  ret i64 %e
}

; CHECK-LABEL: @loop(
; CHECK: phi i8 [ 1, %entry ]
; CHECK-NOT: i5
; CHECK: ret i32
define i32 @loop(i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i5 [ 1, %entry ], [ %j, %loop ]
  %j = add i5 %i, 3
  %m = call i5 @llvm.umin.i5(i5 %j, i5 9)
  %c = icmp eq i5 %m, 0
  br i1 %c, label %end, label %loop
end:
  %r = sext i5 %i to i32
  ret i32 %r
}
declare i5 @llvm.umin.i5(i5, i5)

; Vectors and structures as one wide integer.
; CHECK-LABEL: @vector({{.*}} {
; CHECK-NOT: {{(load|store|xor|lshr|icmp ult) i96}}
; CHECK: ret i32
define i32 @vector(<3 x i32> %v, i96* %p) {
  %a = bitcast <3 x i32> %v to i96
  %b = load i96, i96* %p, align 4
  %c = xor i96 %a, %b
  store i96 %c, i96* %p, align 4
  %d = lshr i96 %c, 40
  %e = icmp ult i96 %d, 77
  %f = trunc i96 %d to i32
  %g = select i1 %e, i32 %f, i32 0
  ret i32 %g
}

; CHECK-LABEL: @bytes(
; CHECK-NOT: i24
; CHECK: ret <3 x i8>
define <3 x i8> @bytes(<3 x i8> %v) {
  %a = bitcast <3 x i8> %v to i24
  %b = lshr i24 %a, 8
  %c = bitcast i24 %b to <3 x i8>
  ret <3 x i8> %c
}

; CHECK-LABEL: @choice(
; CHECK: switch i8
; CHECK: i8 3, label
define i32 @choice(i32 %x) {
  %a = trunc i32 %x to i2
  switch i2 %a, label %no [
    i2 -1, label %yes
    i2 0, label %maybe
  ]
yes:
  ret i32 1
maybe:
  ret i32 2
no:
  ret i32 0
}

; Two bits of a vector element, in the form that InstCombine produces.
; CHECK-LABEL: @piece(
; CHECK-NEXT: [[WORD:%.*]] = extractelement <4 x i32> %v, i{{.*}} 2
; CHECK-NEXT: [[HIGH:%.*]] = lshr i32 [[WORD]], 2
; CHECK-NEXT: [[BYTE:%.*]] = trunc i32 [[HIGH]] to i8
; CHECK-NEXT: [[BITS:%.*]] = and i8 [[BYTE]], 3
; CHECK-NEXT: zext i8 [[BITS]] to i32
define i32 @piece(<4 x i32> %v) {
  %pieces = bitcast <4 x i32> %v to <64 x i2>
  %piece = extractelement <64 x i2> %pieces, i32 33
  %number = zext i2 %piece to i32
  ret i32 %number
}

; The high word of a scaled index takes one shift.
; CHECK-LABEL: @scaled(
; CHECK: [[HIGH:%.*]] = ashr i32 %i, 30
; CHECK: ret i32 [[HIGH]]
define i32 @scaled(i32 %i) {
  %a = sext i32 %i to i64
  %b = shl i64 %a, 2
  %c = lshr i64 %b, 32
  %d = trunc i64 %c to i32
  ret i32 %d
}
