; Simplifies calls of the GPU's intrinsics in which one operand is constant.
; RUN: kclc-opt -run=kgpu-fold-intrinsics,dce %s | FileCheck %s
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK-LABEL: @integers(
define i32 @integers(i32 %x, i32 %y) {
; CHECK-NEXT: %[[H:.*]] = lshr i32 %x, 1
; CHECK-NEXT: %[[ADD:.*]] = add i32 %[[H]], %y
; CHECK-NEXT: %[[LOW:.*]] = and i32 %[[ADD]], 65535
; CHECK-NEXT: %[[SUM:.*]] = add i32 %[[LOW]], %y
; CHECK-NEXT: ret i32 %[[SUM]]
  %d = call i32 @llvm.kgpu.umul24.i32(i32 %x, i32 1)
  %h = call i32 @llvm.kgpu.uadd.shr.i32(i32 0, i32 %d)
  %e = call i32 @llvm.kgpu.smad24.i32(i32 %h, i32 1, i32 %y)
  %f = call i32 @llvm.kgpu.umad24.i32(i32 %x, i32 0, i32 %e)
  %g = call i32 @llvm.kgpu.umad.i32(i32 1, i32 %f, i32 %y)
  ret i32 %g
}

; Some calls are replaced with LLVM's own intrinsics
; and instructions, which other passes can optimise.
; CHECK-LABEL: @known(
define float addrspace(1)* @known(i32 %x, i32 %y, i64 %z, i8 addrspace(1)* %p) {
; CHECK-NEXT: %[[A:.*]] = call i32 @llvm.umin.i32(i32 %x, i32 9)
; CHECK-NEXT: %[[B:.*]] = call i32 @llvm.smax.i32(i32 %[[A]], i32 %y)
; CHECK-NEXT: %w = zext i32 %[[B]] to i64
; CHECK-NEXT: %[[C:.*]] = add i64 %w, %z
; CHECK:      getelementptr i8, i8 addrspace(1)* %p, i{{32|64}} %
  %a = call i32 @llvm.kgpu.umin.i32(i32 %x, i32 9)
  %b = call i32 @llvm.kgpu.imax.i32(i32 %a, i32 %y)
  %w = zext i32 %b to i64
  %c = call i64 @llvm.kgpu.add64(i64 %w, i64 %z)
  %d = inttoptr i64 %c to i8 addrspace(1)*
  %q = call i8 addrspace(1)* @llvm.kgpu.calc.addr.p1i8.p1i8.p1i8(i8 addrspace(1)* %p, i8 addrspace(1)* %d)
  %r = bitcast i8 addrspace(1)* %q to float addrspace(1)*
  ret float addrspace(1)* %r
}

; 65535 is -1 as a 16-bit factor, but not for the addition.
; CHECK-LABEL: @products(
define i32 @products(i32 %x, i32 %y) {
; CHECK-NEXT: %a = call i32 @llvm.kgpu.umad.i32(i32 %x, i32 65535, i32 %y)
; CHECK-NEXT: %[[P:.*]] = call i32 @llvm.kgpu.umull16.i32(i32 %a, i32 %y)
; CHECK-NEXT: ret i32 %[[P]]
  %a = call i32 @llvm.kgpu.umad.i32(i32 %x, i32 65535, i32 %y)
  %b = call i32 @llvm.kgpu.umad.i32(i32 %a, i32 %y, i32 0)
  ret i32 %b
}

; Multiply-adds in addresses become separate instructions: consecutive accesses differ in the
; addend, those of a loop in the product.
; CHECK-LABEL: @addresses(
; CHECK:         %[[ROW:.*]] = call i32 @llvm.kgpu.umul24.i32(i32 %x, i32 %y)
; CHECK-NEXT:    %[[PLACE:.*]] = add i32 %[[ROW]], 5
; CHECK-NEXT:    getelementptr i32, i32* %p, i32 %[[PLACE]]
; CHECK:         %[[ROW:.*]] = mul i32 %k, %y
; CHECK-NEXT:    getelementptr i32, i32* %p, i32 %[[ROW]]
; CHECK:         call i32 @llvm.kgpu.smad24.i32(i32 %k, i32 %y, i32 5)
define i32 @addresses(i32* %p, i32 %x, i32 %y) {
start:
  %a = call i32 @llvm.kgpu.umad24.i32(i32 %x, i32 %y, i32 5)
  %q = getelementptr i32, i32* %p, i32 %a
  store i32 0, i32* %q
  %above = call i32 @llvm.kgpu.umul24.i32(i32 %x, i32 %x)
  %above.p = getelementptr i32, i32* %p, i32 %above
  store i32 0, i32* %above.p
  br label %loop
loop:
  %k = phi i32 [ 0, %start ], [ %next, %loop ]
  %b = call i32 @llvm.kgpu.smul24.i32(i32 %k, i32 %y)
  %r = getelementptr i32, i32* %p, i32 %b
  store i32 1, i32* %r
  %next = add i32 %k, 1
  %more = icmp ult i32 %next, %x
  br i1 %more, label %loop, label %end
end:
  %c = call i32 @llvm.kgpu.smad24.i32(i32 %k, i32 %y, i32 5)
  ret i32 %c
}

; The same for a multiplication by the size of an element.
; CHECK-LABEL: @elements(
; CHECK-NEXT:    %[[PLACE:.*]] = {{mul|shl}} i32 %x, {{4|2}}
; CHECK-NEXT:    getelementptr i32, i32* %p, i32 %[[PLACE]]
define void @elements(i32* %p, i32 %x) {
  %a = call i32 @llvm.kgpu.smul24.i32(i32 %x, i32 4)
  %q = getelementptr i32, i32* %p, i32 %a
  store i32 0, i32* %q
  ret void
}

; CHECK-LABEL: @multiply_add(
define float @multiply_add(float %x, float %y) {
; CHECK-NEXT: %a = call float @llvm.kgpu.mad.f32(float %x, float 0.000000e+00, float %y)
; CHECK-NEXT: %[[B:.*]] = fadd float %a, %y
; CHECK-NEXT: %[[C:.*]] = fmul float %[[B]], %x
; CHECK-NEXT: ret float %[[C]]
  %a = call float @llvm.kgpu.mad.f32(float %x, float 0.0, float %y)
  %b = call float @llvm.kgpu.mad.f32(float 1.0, float %a, float %y)
  %c = call float @llvm.kgpu.mad.f32(float %b, float %x, float -0.0)
  %d = call nnan ninf nsz float @llvm.kgpu.mad.f32(float %x, float 0.0, float %c)
  ret float %d
}

; A byte is never above 255, but the minimum with infinity has an effect on a NaN.
; CHECK-LABEL: @limits(
define float @limits(i8 %n, float %x) {
; CHECK-NEXT: %f = uitofp i8 %n to float
; CHECK-NEXT: %[[C:.*]] = call float @llvm.kgpu.min.f32(float %f, float 2.540000e+02)
; CHECK-NEXT: %d = call float @llvm.kgpu.min.f32(float %x, float 0x7FF0000000000000)
; CHECK-NEXT: %sum = fadd float %[[C]], %d
; CHECK-NEXT: ret float %sum
  %f = uitofp i8 %n to float
  %a = call float @llvm.kgpu.max.f32(float -5.0, float %f)
  %b = call float @llvm.kgpu.min.f32(float %a, float 255.0)
  %c = call float @llvm.kgpu.min.f32(float %b, float 254.0)
  %d = call float @llvm.kgpu.min.f32(float %x, float 0x7FF0000000000000)
  %e = call nnan float @llvm.kgpu.min.f32(float %d, float 0x7FF0000000000000)
  %sum = fadd float %c, %e
  ret float %sum
}

; Narrowed only if denormal numbers may be flushed.
; CHECK-LABEL: @halves(
define float @halves(half %h) {
; CHECK: call float @llvm.kgpu.floor.f32(
; CHECK: call afn half @llvm.kgpu.max.f16(half %h, half 0xH3C00)
  %x = fpext half %h to float
  %a = call float @llvm.kgpu.floor.f32(float %x)
  %y = fpext half %h to float
  %b = call afn float @llvm.kgpu.max.f32(float %y, float 1.0)
  %sum = fadd float %a, %b
  ret float %sum
}

; A group of 32 is a single wave, in which the local
; ID of the first dimension is the index of the lane.
; CHECK-LABEL: @lanes(
define i32 @lanes(i32 %lane) {
  call void @llvm.opencl.reqd.work.group.size(i32 32, i32 1, i32 1)
; CHECK-NOT: shuffle
; CHECK: ret i32 %lane
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  %s = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %id, i32 %lane, i32 0, i32 %id, i32 5, i32 -1)
  ret i32 %s
}

; CHECK-LABEL: @large_group(
define i32 @large_group(i32 %lane) {
  call void @llvm.opencl.reqd.work.group.size(i32 128, i32 1, i32 1)
; CHECK: call i32 @llvm.kgpu.subgroup.ishuffle
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  %s = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %id, i32 %lane, i32 0, i32 %id, i32 5, i32 -1)
  ret i32 %s
}

; Only half of a value is shuffled if the other half follows from it, or is unused.
; CHECK-LABEL: @extended(
; CHECK: %[[S:.*]] = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %x, i32 %lane, i32 0, i32 %x, i32 2, i32 -1)
; CHECK: sext i32 %[[S]] to i64
define i64 @extended(i32 %x, i32 %lane) {
  %long = sext i32 %x to i64
  %s = call i64 @llvm.kgpu.subgroup.ishuffle.i64.i64.i64.i32(i64 %long, i32 %lane, i32 0, i64 %long, i32 2, i32 -1)
  ret i64 %s
}
; CHECK-LABEL: @cut_off(
; CHECK: %[[H:.*]] = fptrunc float %x to half
; CHECK: call half @llvm.kgpu.subgroup.fshuffle.f16.f16.f16.i32(half %[[H]], i32 %lane, i32 0, half %{{.*}}, i32 2, i32 -1)
define half @cut_off(float %x, i32 %lane) {
  %s = call float @llvm.kgpu.subgroup.fshuffle.f32.f32.f32.i32(float %x, i32 %lane, i32 0, float %x, i32 2, i32 -1)
  %h = fptrunc float %s to half
  ret half %h
}
; Not narrowed: lanes outside of the range return a value with more bits.
; CHECK-LABEL: @other_outside(
; CHECK: call i64 @llvm.kgpu.subgroup.ishuffle.i64
define i64 @other_outside(i32 %x, i64 %y, i32 %lane) {
  %long = zext i32 %x to i64
  %s = call i64 @llvm.kgpu.subgroup.ishuffle.i64.i64.i64.i32(i64 %long, i32 %lane, i32 0, i64 %y, i32 2, i32 -1)
  ret i64 %s
}

; Of nested clamps, the narrower limits remain. Clamping to 0 and 1 is free, but returns 0 for a
; NaN. Not so after the minimum with 1, which has already replaced a NaN.
; CHECK-LABEL: @limited_again(
; CHECK-NEXT: %[[LOW:.*]] = call i32 @llvm.smax.i32(i32 %x, i32 0)
; CHECK-NEXT: %[[HIGH:.*]] = call i32 @llvm.smin.i32(i32 %[[LOW]], i32 255)
; CHECK: call float @llvm.kgpu.clamp.f32(float %f)
; CHECK: call nnan float @llvm.kgpu.max.f32(float %e, float 0.000000e+00)
define float @limited_again(i32 %x, float %f, i32* %p) {
  %b = call i32 @llvm.smin.i32(i32 %x, i32 1000)
  %c = call i32 @llvm.smax.i32(i32 %b, i32 0)
  %d = call i32 @llvm.smin.i32(i32 %c, i32 255)
  store i32 %d, i32* %p
  %l = call float @llvm.kgpu.max.f32(float %f, float 0.0)
  %h = call float @llvm.kgpu.min.f32(float %l, float 1.0)
  %e = call float @llvm.kgpu.min.f32(float %f, float 1.0)
  %g = call nnan float @llvm.kgpu.max.f32(float %e, float 0.0)
  %s = fadd float %h, %g
  ret float %s
}

; A NaN becomes 255 in the first case, and 0 in the second.
; CHECK-LABEL: @limited_numbers(
; CHECK-NEXT: %[[HIGH:.*]] = call float @llvm.kgpu.min.f32(float %x, float 2.550000e+02)
; CHECK-NEXT: %[[A:.*]] = call float @llvm.kgpu.max.f32(float %[[HIGH]], float 0.000000e+00)
; CHECK-NEXT: %[[LOW:.*]] = call float @llvm.kgpu.max.f32(float %x, float 0.000000e+00)
; CHECK-NEXT: %[[B:.*]] = call float @llvm.kgpu.min.f32(float %[[LOW]], float 2.550000e+02)
; CHECK-NEXT: fadd float %[[A]], %[[B]]
define float @limited_numbers(float %x) {
  %a = call float @llvm.kgpu.min.f32(float %x, float 1000.0)
  %b = call float @llvm.kgpu.max.f32(float %a, float 0.0)
  %c = call float @llvm.kgpu.min.f32(float %b, float 255.0)
  %d = call float @llvm.kgpu.max.f32(float %x, float -100.0)
  %e = call nnan float @llvm.kgpu.min.f32(float %d, float 255.0)
  %f = call nnan float @llvm.kgpu.max.f32(float %e, float 0.0)
  %sum = fadd float %c, %f
  ret float %sum
}

declare i32 @llvm.kgpu.umin.i32(i32, i32)
declare i64 @llvm.kgpu.add64(i64, i64)
declare i8 addrspace(1)* @llvm.kgpu.calc.addr.p1i8.p1i8.p1i8(i8 addrspace(1)*, i8 addrspace(1)*)
declare i32 @llvm.kgpu.smul24.i32(i32, i32)
declare i32 @llvm.kgpu.imax.i32(i32, i32)
declare i32 @llvm.kgpu.umul24.i32(i32, i32)
declare i32 @llvm.kgpu.uadd.shr.i32(i32, i32)
declare i32 @llvm.kgpu.smad24.i32(i32, i32, i32)
declare i32 @llvm.kgpu.umad24.i32(i32, i32, i32)
declare i32 @llvm.kgpu.umad.i32(i32, i32, i32)
declare float @llvm.kgpu.mad.f32(float, float, float)
declare float @llvm.kgpu.max.f32(float, float)
declare float @llvm.kgpu.min.f32(float, float)
declare float @llvm.kgpu.floor.f32(float)
declare i32 @llvm.opencl.get.local.id(i32)
declare i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32, i32, i32, i32, i32, i32)
declare i64 @llvm.kgpu.subgroup.ishuffle.i64.i64.i64.i32(i64, i32, i32, i64, i32, i32)
declare float @llvm.kgpu.subgroup.fshuffle.f32.f32.f32.i32(float, i32, i32, float, i32, i32)
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.smin.i32(i32, i32)
declare i32 @llvm.smax.i32(i32, i32)
