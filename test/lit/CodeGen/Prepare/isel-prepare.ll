; Combines instructions to the GPU's own operations, before instruction selection.
; RUN: kclc-opt -run=KGPUISelPrepare %s | FileCheck %s

@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK-LABEL: @integers(
; CHECK-NEXT: %a = and i32 %x, 4095
; CHECK-NEXT: %b = and i32 %y, 16777215
; CHECK-NEXT: %m = call i32 @llvm.kgpu.umul24.i32(i32 %a, i32 %b)
; CHECK-NEXT: %s = shl i32 %m, %y
; CHECK-NEXT: [[L:%.*]] = lshr i32 %s, 2
; CHECK-NEXT: add nuw i32 [[L]], 3
define i32 @integers(i32 %x, i32 %y) {
  %t = trunc i32 %x to i12
  %a = zext i12 %t to i32
  %b = and i32 %y, 16777215
  %m = mul i32 %a, %b
  %n = and i32 %y, 31
  %s = shl i32 %m, %n
  %u = add nuw i32 %s, 12
  %r = lshr i32 %u, 2
  ret i32 %r
}

; Comparisons that return an integer, and selects on an integer that need no comparison.
; CHECK-LABEL: @choices(
; CHECK-NEXT: %s = call i32 @llvm.kgpu.icmpx.i32.i32(i32 %x, i32 %y, i32 40, i32 0)
; CHECK-NEXT: %t = call i32 @llvm.kgpu.iselx.i32(i32 %s, i32 %y, i32 %x, i32 0)
; CHECK-NEXT: [[F:%.*]] = bitcast float %f to i32
; CHECK-NEXT: [[I:%.*]] = call i32 @llvm.kgpu.iselx.i32(i32 %t, i32 0, i32 [[F]], i32 1)
; CHECK-NEXT: %u = bitcast i32 [[I]] to float
define float @choices(i32 %x, i32 %y, float %f) {
  %c = icmp slt i32 %x, %y
  %s = sext i1 %c to i32
  %d = icmp eq i32 %s, 0
  %t = select i1 %d, i32 %x, i32 %y
  %e = icmp slt i32 %t, 0
  %u = select i1 %e, float %f, float 0.0
  ret float %u
}

; CHECK-LABEL: @floats(
; CHECK-NEXT: [[R:%.*]] = call float @llvm.kgpu.rcp.f32(float %y)
; CHECK-NEXT: [[D:%.*]] = call float @llvm.kgpu.mad.f32(float %x, float [[R]], float %x)
; CHECK-NEXT: [[S:%.*]] = call contract float @llvm.kgpu.rsq.f32(float [[D]])
; CHECK-NEXT: [[N:%.*]] = call float @llvm.kgpu.absneg.f32(float [[S]], i32 2)
; CHECK-NEXT: ret float [[N]]
define float @floats(float %x, float %y) {
  %i = call float @llvm.kgpu.rcp.f32(float %y)
  %q = fmul float %x, %i
  %d = fadd float %q, %x
  %s = call float @llvm.sqrt.f32(float %d)
  %r = call contract float @llvm.kgpu.rcp.f32(float %s)
  %a = call float @llvm.fabs.f32(float %r)
  %n = call float @llvm.kgpu.absneg.f32(float %a, i32 1)
  ret float %n
}

; One instruction adds three integers, or shifts and masks.
; CHECK-LABEL: @fused(
; CHECK-NEXT: %a = call i32 @llvm.kgpu.sad.i32(i32 %x, i32 %y, i32 %z, i32 0)
; CHECK-NEXT: %b = call i32 @llvm.kgpu.sad.i32(i32 %x, i32 %y, i32 %a, i32 7)
; CHECK-NEXT: %c = call i32 @llvm.kgpu.shrm.i32.i32(i32 %y, i32 %b, i32 255)
; CHECK-NEXT: %d = call i32 @llvm.kgpu.shlg.i32.i32(i32 8, i32 %c, i32 %z)
; CHECK-NEXT: [[L:%.*]] = call i32 @llvm.kgpu.icmpx.i32.i32(i32 %d, i32 %x, i32 36, i32 1)
; CHECK-NEXT: call i32 @llvm.kgpu.sad.i32(i32 %d, i32 %d, i32 [[L]], i32 0)
define i32 @fused(i32 %x, i32 %y, i32 %z) {
  %s = add i32 %x, %y
  %a = add i32 %z, %s
  %t = sub i32 %x, %y
  %u = call i32 @llvm.iabs.i32(i32 %t)
  %b = sub i32 %a, %u
  %v = lshr i32 %b, %y
  %c = and i32 %v, 255
  %w = shl i32 %c, 8
  %d = or i32 %w, %z
  %e = icmp ult i32 %d, %x
  %f = zext i1 %e to i32
  %g = shl i32 %d, 1
  %r = add i32 %f, %g
  ret i32 %r
}

; A bit field of width 0 is 0, and one that is too wide ends at the top bit.
; CHECK-LABEL: @field(
; CHECK: ret i32 0
; CHECK-LABEL: @wide_field(
; CHECK: ret i32 -8
; CHECK-LABEL: @narrow_field(
; CHECK: ret i32 -2
define i32 @field() {
  %r = call i32 @llvm.kgpu.ubfe.i32(i32 0, i32 4, i32 -1)
  ret i32 %r
}
define i32 @wide_field() {
  %r = call i32 @llvm.kgpu.ibfe.i32(i32 8, i32 28, i32 -2147483648)
  ret i32 %r
}
define i32 @narrow_field() {
  %r = call i32 @llvm.kgpu.ibfe.i32(i32 4, i32 4, i32 224)
  ret i32 %r
}

; CHECK-LABEL: @barrier(
; CHECK:      call void @llvm.kgpu.work.group.barrier(
; CHECK-NEXT: br label
define void @barrier(i32* %p) {
  call void @llvm.kgpu.work.group.barrier(i32 1, i32 1)
  store i32 1, i32* %p
  ret void
}

declare void @llvm.kgpu.work.group.barrier(i32, i32)
declare float @llvm.sqrt.f32(float)
declare float @llvm.fabs.f32(float)
declare float @llvm.kgpu.absneg.f32(float, i32)
declare i32 @llvm.kgpu.ubfe.i32(i32, i32, i32)
declare i32 @llvm.kgpu.ibfe.i32(i32, i32, i32)
declare i32 @llvm.iabs.i32(i32)

; A bit field is the index of 4-byte elements: the
; multiplication by 4 is folded into its shift and mask.
; CHECK-LABEL: @fields(
; CHECK-NEXT: %a = call i32 @llvm.kgpu.shrm.i32.i32(i32 6, i32 %x, i32 1020)
; CHECK-NEXT: %b = and i32 %x, 60
; CHECK-NEXT: %c = call i32 @llvm.kgpu.shlm.i32.i32(i32 2, i32 %x, i32 28)
; CHECK-NEXT: [[B:%.*]] = and i8 %y, -4
; CHECK-NEXT: %d = zext i8 [[B]] to i32
define void @fields(i32 %x, i8 %y, i32* %p) {
  %s = lshr i32 %x, 8
  %i = and i32 %s, 255
  %a = shl i32 %i, 2
  %t = lshr i32 %x, 2
  %j = and i32 %t, 15
  %b = shl i32 %j, 2
  %k = and i32 %x, 7
  %c = shl i32 %k, 2
  %u = lshr i8 %y, 2
  %l = zext i8 %u to i32
  %d = shl i32 %l, 2
  store volatile i32 %a, i32* %p
  store volatile i32 %b, i32* %p
  store volatile i32 %c, i32* %p
  store volatile i32 %d, i32* %p
  ret void
}

; There is no such instruction for bytes.
; CHECK-LABEL: @least(
; CHECK-NEXT: [[C:%.*]] = icmp ult i8 %x, 5
; CHECK-NEXT: select i1 [[C]], i8 %x, i8 5
; CHECK: call i32 @llvm.kgpu.imax.i32(i32 %y, i32 7)
define i32 @least(i8 %x, i32 %y) {
  %a = call i8 @llvm.umin.i8(i8 %x, i8 5)
  %b = call i32 @llvm.smax.i32(i32 %y, i32 7)
  %c = zext i8 %a to i32
  %d = add i32 %b, %c
  ret i32 %d
}

declare i8 @llvm.umin.i8(i8, i8)
declare i32 @llvm.smax.i32(i32, i32)

; An integer is assembled from bytes with one instruction for each byte after the first.
; CHECK-LABEL: @packed(
; CHECK-NEXT: [[A:%.*]] = and i32 %x, 255
; CHECK-NEXT: [[B:%.*]] = zext i8 %b to i32
; CHECK-NEXT: [[AB:%.*]] = call i32 @llvm.kgpu.shlg.i32.i32(i32 8, i32 [[B]], i32 [[A]])
; CHECK-NEXT: [[C:%.*]] = zext i8 %c to i32
; CHECK-NEXT: [[ABC:%.*]] = call i32 @llvm.kgpu.shlg.i32.i32(i32 16, i32 [[C]], i32 [[AB]])
; CHECK-NEXT: or i32 117440512, [[ABC]]
define i32 @packed(i32 %x, i8 %b, i8 %c) {
  %a = trunc i32 %x to i8
  %v = call <4 x i8> @llvm.kgpu.icreate.map4.v4i8.i8(i8 %a, i8 %b, i8 %c, i8 7)
  %r = bitcast <4 x i8> %v to i32
  ret i32 %r
}
declare <4 x i8> @llvm.kgpu.icreate.map4.v4i8.i8(i8, i8, i8, i8)

; CHECK-LABEL: @short_product(
; CHECK-NEXT: %s = call i16 @llvm.kgpu.imad.i16(i16 %x, i16 %y, i16 %z)
define i16 @short_product(i16 %x, i16 %y, i16 %z) {
  %m = mul i16 %x, %y
  %s = add i16 %z, %m
  ret i16 %s
}

; 32-bit operations can write a 16-bit result at no cost, while reading half of a 32-bit value takes
; a conversion. A right shift can't be widened, since it would shift in bits of the upper half.
; CHECK-LABEL: @narrow(
; CHECK-NEXT: [[A:%.*]] = and i32 %x, 127
; CHECK-NEXT: %a = trunc i32 [[A]] to i16
; CHECK-NEXT: [[S:%.*]] = sub i32 %x, %y
; CHECK-NEXT: %s = trunc i32 [[S]] to i8
; CHECK-NEXT: %t = trunc i32 %y to i16
; CHECK-NEXT: %r = lshr i16 %t, 3
define void @narrow(i32 %x, i32 %y, i16* %p, i8* %q) {
  %u = trunc i32 %x to i16
  %a = and i16 %u, 127
  %v = trunc i32 %x to i8
  %w = trunc i32 %y to i8
  %s = sub i8 %v, %w
  %t = trunc i32 %y to i16
  %r = lshr i16 %t, 3
  store i16 %a, i16* %p
  store i8 %s, i8* %q
  store i16 %r, i16* %p
  ret void
}

; 16-bit multiplications are fused with additions. A shift is a multiplication, too.
; CHECK-LABEL: @products(
; CHECK-NEXT: [[I:%.*]] = call i16 @llvm.kgpu.imad.i16(i16 %c, i16 %d, i16 %e)
; CHECK-NEXT: [[O:%.*]] = call i16 @llvm.kgpu.imad.i16(i16 %a, i16 %b, i16 [[I]])
; CHECK-NEXT: call i16 @llvm.kgpu.imad.i16(i16 [[O]], i16 16, i16 %a)
define i16 @products(i16 %a, i16 %b, i16 %c, i16 %d, i16 %e) {
  %p = mul i16 %a, %b
  %q = mul i16 %c, %d
  %s = add i16 %p, %q
  %t = add i16 %s, %e
  %u = shl i16 %t, 4
  %r = add i16 %u, %a
  ret i16 %r
}

; RUN: kclc-opt -run=KGPUISelPrepare -sad=0 %s | FileCheck %s --check-prefix=SUMS
; SUMS-LABEL: @fused(
; SUMS-NEXT: %s = add i32 %x, %y
; SUMS-NEXT: %a = add i32 %z, %s
declare float @llvm.kgpu.rcp.f32(float)

; Vector comparisons return integers, which are then compared or converted.
; CHECK-LABEL: @truth(
; CHECK: select i1 %c, float -1.000000e+00, float 0.000000e+00
; CHECK: br i1 %c, label %a, label %b
define float @truth(i1 %c) {
  %n = sext i1 %c to i32
  %f = sitofp i1 %c to float
  %z = icmp eq i32 %n, 0
  br i1 %z, label %b, label %a
a:
  ret float %f
b:
  ret float 2.0
}

; The body recomputes values of the preamble's entry, since some waves jump past it.
; CHECK-LABEL: @preamble(
; CHECK: getone
; CHECK-NEXT: %both = add i32 %x, 1
; CHECK-NEXT: br i1
; CHECK: body:
; CHECK-NEXT: [[BOTH:%.*]] = add i32 %x, 1
; CHECK-NEXT: [[LATE:%.*]] = mul i32 [[BOTH]], %x
; CHECK-NEXT: xor i32 [[LATE]], [[BOTH]]
define i32 @preamble(i32 %x, i32* %p) {
  %begin = call i32 @llvm.kgpu.preamble.begin()
  %first = call i1 @llvm.kgpu.getone()
  %both = add i32 %x, 1
  %late = mul i32 %both, %x
  br i1 %first, label %once, label %body
once:
  store i32 %both, i32* %p
  call void @llvm.kgpu.preamble.end(i32 %begin)
  br label %body
body:
  %r = xor i32 %late, %both
  ret i32 %r
}
declare i32 @llvm.kgpu.preamble.begin()
declare i1 @llvm.kgpu.getone()
declare void @llvm.kgpu.preamble.end(i32)

; CHECK-LABEL: @saturated(
; CHECK-NEXT: call i32 @llvm.kgpu.uadd.sat
define i32 @saturated(i32 %x) {
  %r = call i32 @llvm.uadd.sat.i32(i32 %x, i32 1)
  ret i32 %r
}
declare i32 @llvm.uadd.sat.i32(i32, i32)
