; Merges accesses to adjacent memory, if no other access or overflow is in the way.
; RUN: kclc-opt -run=kgpu-adjacent-accesses %s | FileCheck %s
target datalayout = "e-p:32:32-p1:64:64-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu_64"

; CHECK-LABEL: @loads(
; CHECK: %[[AT:.*]] = bitcast i32 addrspace(1)* %p to <3 x i32> addrspace(1)*
; CHECK: load <3 x i32>, <3 x i32> addrspace(1)* %[[AT]], align 4
; CHECK-NOT: load
define void @loads(i32 addrspace(1)* %p, i32* %q) {
  %p1 = getelementptr i32, i32 addrspace(1)* %p, i32 1
  %b = load i32, i32 addrspace(1)* %p1, align 4
  %p2 = bitcast i32 addrspace(1)* %p1 to float addrspace(1)*
  %p3 = getelementptr float, float addrspace(1)* %p2, i32 1
  %c = load float, float addrspace(1)* %p3, align 4
  %a = load i32, i32 addrspace(1)* %p, align 4
  %again = load i32, i32 addrspace(1)* %p1, align 4
  %ab = add i32 %a, %b
  %abc = uitofp i32 %ab to float
  %sum = fadd float %abc, %c
  %all = fptoui float %sum to i32
  %end = add i32 %all, %again
  store i32 %end, i32* %q, align 4
  ret void
}

; Both values are stored at the second store.
; CHECK-LABEL: @stores(
; CHECK: load i32, i32* %q
; CHECK-NEXT: %[[AT:.*]] = bitcast <2 x i16> addrspace(1)* %p to <4 x i16> addrspace(1)*
; CHECK: store <4 x i16> %{{.*}}, <4 x i16> addrspace(1)* %[[AT]], align 4
; CHECK-NOT: store
define i32 @stores(<2 x i16> addrspace(1)* noalias %p, i32* noalias %q, <2 x i16> %x) {
  %next = getelementptr <2 x i16>, <2 x i16> addrspace(1)* %p, i32 1
  store <2 x i16> %x, <2 x i16> addrspace(1)* %next, align 4
  %other = load i32, i32* %q, align 4
  store <2 x i16> %x, <2 x i16> addrspace(1)* %p, align 4
  ret i32 %other
}

; The two loads after the store are merged, although the
; first of them could also be merged with the one before it.
; CHECK-LABEL: @store_between(
; CHECK: load i32,
; CHECK: store i32
; CHECK: load <2 x i32>
define i32 @store_between(i32 addrspace(1)* %p, i32 addrspace(1)* %q) {
  %p1 = getelementptr i32, i32 addrspace(1)* %p, i32 1
  %a = load i32, i32 addrspace(1)* %p, align 4
  store i32 %a, i32 addrspace(1)* %q, align 4
  %b = load i32, i32 addrspace(1)* %p, align 4
  %c = load i32, i32 addrspace(1)* %p1, align 4
  %sum = add i32 %b, %c
  ret i32 %sum
}

; Recognises adjacent indexes in different forms of sums.
; CHECK-LABEL: @terms(
; CHECK: load <2 x i32>
define i32 @terms(i32 addrspace(1)* %p, i32 %x, i32 %row) {
  %two = shl i32 %x, 1
  %odd = or i32 %two, 1
  %even = add i32 %two, %row
  %next = add i32 %row, %odd
  %i = sext i32 %even to i64
  %j = sext i32 %next to i64
  %pa = getelementptr i32, i32 addrspace(1)* %p, i64 %i
  %pb = getelementptr i32, i32 addrspace(1)* %p, i64 %j
  %a = load i32, i32 addrspace(1)* %pa, align 4
  %b = load i32, i32 addrspace(1)* %pb, align 4
  %sum = add i32 %a, %b
  ret i32 %sum
}

; Not merged: a 16-bit index may overflow inside of a short buffer. A wider index that overflows
; would be outside of any buffer.
; CHECK-LABEL: @narrow_index(
; CHECK-COUNT-2: load i32,
; CHECK-LABEL: @wide_index(
; CHECK: load <2 x i32>
define i32 @narrow_index(i32 addrspace(1)* %p, i16 %i) {
  %next = add i16 %i, 1
  %wide = sext i16 %i to i64
  %wide.next = sext i16 %next to i64
  %pa = getelementptr i32, i32 addrspace(1)* %p, i64 %wide
  %pb = getelementptr i32, i32 addrspace(1)* %p, i64 %wide.next
  %a = load i32, i32 addrspace(1)* %pa, align 4
  %b = load i32, i32 addrspace(1)* %pb, align 4
  %sum = add i32 %a, %b
  ret i32 %sum
}
define i32 @wide_index(i32 addrspace(1)* %p, i32 %n) {
  %more = add i32 %n, 1
  %i = zext i32 %n to i64
  %next = zext i32 %more to i64
  %pa = getelementptr i32, i32 addrspace(1)* %p, i64 %i
  %pb = getelementptr i32, i32 addrspace(1)* %p, i64 %next
  %a = load i32, i32 addrspace(1)* %pa, align 4
  %b = load i32, i32 addrspace(1)* %pb, align 4
  %sum = add i32 %a, %b
  ret i32 %sum
}

; CHECK-LABEL: @pointers(
; CHECK: load <2 x i32>
; CHECK-COUNT-2: inttoptr i32
define i32 @pointers(i32** %p) {
  %next = getelementptr i32*, i32** %p, i32 1
  %a = load i32*, i32** %p, align 4
  %b = load i32*, i32** %next, align 4
  %x = load i32, i32* %a, align 4
  %y = load i32, i32* %b, align 4
  %sum = add i32 %x, %y
  ret i32 %sum
}
