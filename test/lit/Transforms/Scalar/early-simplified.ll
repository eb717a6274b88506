; Recognises idioms of integer arithmetic, and simplifies addresses.
; RUN: kclc-opt -run=EarlySimplifyInstructions %s | FileCheck %s
; RUN: kclc-opt -run=EarlySimplifyInstructions -combine-add-cmp=false -extract-element-min-bit-size=64 %s | FileCheck %s --check-prefix=OTHER
target triple = "kgpu"

; The elements of a short vector are replaced with a linear function of the index, if the vector has
; at least the size that an option sets: 2048 bits by default.
; CHECK-LABEL: @element(
; CHECK: extractelement
; OTHER-LABEL: @element(
; OTHER: %[[INDEX:.*]] = trunc i32 %i to i16
; OTHER-NEXT: %[[PRODUCT:.*]] = mul i16 %[[INDEX]], -2
; OTHER-NEXT: add i16 %[[PRODUCT]], 3
define i16 @element(i32 %i) {
  %x = extractelement <4 x i16> <i16 3, i16 1, i16 -1, i16 -3>, i32 %i
  ret i16 %x
}

; CHECK-LABEL: @uneven(
; OTHER-LABEL: @uneven(
; OTHER: extractelement
define i16 @uneven(i32 %i) {
  %x = extractelement <4 x i16> <i16 3, i16 1, i16 -1, i16 -2>, i32 %i
  ret i16 %x
}

; The comparison uses %x, so that it doesn't wait for the addition.
; CHECK-LABEL: @compare(
; CHECK: icmp eq i32 %x, 7
; OTHER-LABEL: @compare(
; OTHER: icmp eq i32 %sum, 12
define i32 @compare(i32 %x) {
  %sum = add i32 %x, 5
  %c = icmp eq i32 %sum, 12
  %r = select i1 %c, i32 3, i32 %sum
  ret i32 %r
}

; Recognises saturating addition.
; CHECK-LABEL: @limited(
; CHECK-NEXT: %[[SUM:.*]] = call i32 @llvm.sadd.sat.i32(i32 %x, i32 %y)
; CHECK-NEXT: ret i32 %[[SUM]]
define i32 @limited(i32 %x, i32 %y) {
  %sum = add i32 %x, %y
  %px = icmp sge i32 %x, 0
  %py = icmp sge i32 %y, 0
  %p = and i1 %px, %py
  %ps = icmp slt i32 %sum, 0
  %above = and i1 %p, %ps
  %upper = select i1 %above, i32 2147483647, i32 %sum
  %nx = icmp slt i32 %x, 0
  %ny = icmp slt i32 %y, 0
  %n = and i1 %nx, %ny
  %ns = icmp sge i32 %upper, 0
  %below = and i1 %n, %ns
  %r = select i1 %below, i32 -2147483648, i32 %upper
  ret i32 %r
}

; The two words of an address in a shader are combined as a vector.
; CHECK-LABEL: @words(
; CHECK: %[[HALF:.*]] = insertelement <2 x i32> undef, i32 %low, i64 0
; CHECK-NEXT: %[[WORDS:.*]] = insertelement <2 x i32> %[[HALF]], i32 %high, i64 1
; CHECK-NEXT: bitcast <2 x i32> %[[WORDS]] to i64
define i64 @words() {
  %low = call i32 @llvm.kgpu.global.iget.reg.i32.p0v4i32(<4 x i32>* @symbol, i32 2, i32 1)
  %some = call <3 x i32> @llvm.kgpu.global.vec.get.reg.v3i32.p0v4i32(<4 x i32>* @symbol, i32 1, i32 3)
  %high = extractelement <3 x i32> %some, i32 2
  %a = zext i32 %low to i64
  %b = zext i32 %high to i64
  %c = shl i64 %b, 32
  %d = or i64 %a, %c
  ret i64 %d
}
@symbol = external constant <4 x i32>
declare i32 @llvm.kgpu.global.iget.reg.i32.p0v4i32(<4 x i32>*, i32, i32)
declare <3 x i32> @llvm.kgpu.global.vec.get.reg.v3i32.p0v4i32(<4 x i32>*, i32, i32)

; The difference of two addresses in the same buffer
; is that of their indexes, also for generic pointers.
; CHECK-LABEL: @distance(
; CHECK-NOT: ptrtoint
; CHECK: sub i64
; CHECK-NOT: ptrtoint
; CHECK: ret
define i64 @distance(i32 addrspace(1)* %p, i64 %i, i64 %k) {
  %a = getelementptr inbounds i32, i32 addrspace(1)* %p, i64 %i
  %b = getelementptr inbounds i32, i32 addrspace(1)* %p, i64 %k
  store i32 0, i32 addrspace(1)* %a
  %ga = addrspacecast i32 addrspace(1)* %a to i32 addrspace(4)*
  %gb = addrspacecast i32 addrspace(1)* %b to i32 addrspace(4)*
  %na = ptrtoint i32 addrspace(4)* %ga to i64
  %nb = ptrtoint i32 addrspace(4)* %gb to i64
  %d = sub i64 %na, %nb
  ret i64 %d
}

; The saturated sum of bytes is a minimum in 32 bits, since a byte can't contain the limit plus 1.
; CHECK-LABEL: @byte_sum(
; CHECK: %[[M:.*]] = call i32 @llvm.umin.i32(i32 %sum, i32 255)
; CHECK-NEXT: %[[R:.*]] = trunc i32 %[[M]] to i8
; CHECK-NEXT: ret i8 %[[R]]
define i8 @byte_sum(i8 %x, i8 %y) {
  %a = zext i8 %x to i32
  %b = zext i8 %y to i32
  %sum = add nuw nsw i32 %a, %b
  %fits = icmp ult i32 %sum, 256
  %low = add i8 %x, %y
  %r = select i1 %fits, i8 %low, i8 -1
  ret i8 %r
}

; In unreachable code, an addition may be its own operand, which must not cause endless recursion.
; CHECK-LABEL: @unreached(
; CHECK: add i32 %sum, 2
define void @unreached(i32* %p) {
  ret void
loop:
  %sum = add i32 %sum, 2
  store i32 %sum, i32* %p
  br label %loop
}

; No value is below the minimum of its type, so the result is always the limit.
; CHECK-LABEL: @below_all(
; CHECK-NOT: umin
; CHECK-NOT: smin
; CHECK: ret i8
define i8 @below_all(i32 %x, i32 %y) {
  %a = icmp ult i32 %x, 0
  %low = trunc i32 %x to i8
  %u = select i1 %a, i8 %low, i8 -1
  %b = icmp slt i32 %y, -2147483648
  %signed = trunc i32 %y to i8
  %s = select i1 %b, i8 %signed, i8 -1
  %r = xor i8 %u, %s
  ret i8 %r
}
