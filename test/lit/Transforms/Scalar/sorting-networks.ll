; Replaces sorts of integers by shorter ones.
; RUN: kclc-opt -run=kgpu-sorting-networks %s | FileCheck %s
target triple = "kgpu"

declare i32 @llvm.smin.i32(i32, i32)
declare i32 @llvm.smax.i32(i32, i32)

; A bubble sort exchanges 6 times, the best sort of 4 elements only 5 times.
; CHECK-LABEL:    @sorted(
; CHECK-COUNT-10: call i32 @llvm.sm
; CHECK-NOT:      call
; CHECK:          ret void
define void @sorted(i32* %p, i32 %a, i32 %b, i32 %c, i32 %d) {
  %l1 = call i32 @llvm.smin.i32(i32 %a, i32 %b)
  %h1 = call i32 @llvm.smax.i32(i32 %a, i32 %b)
  %l2 = call i32 @llvm.smin.i32(i32 %h1, i32 %c)
  %h2 = call i32 @llvm.smax.i32(i32 %h1, i32 %c)
  %l3 = call i32 @llvm.smin.i32(i32 %h2, i32 %d)
  %h3 = call i32 @llvm.smax.i32(i32 %h2, i32 %d)
  %l4 = call i32 @llvm.smin.i32(i32 %l1, i32 %l2)
  %h4 = call i32 @llvm.smax.i32(i32 %l1, i32 %l2)
  %l5 = call i32 @llvm.smin.i32(i32 %h4, i32 %l3)
  %h5 = call i32 @llvm.smax.i32(i32 %h4, i32 %l3)
  %l6 = call i32 @llvm.smin.i32(i32 %l4, i32 %l5)
  %h6 = call i32 @llvm.smax.i32(i32 %l4, i32 %l5)
  %p0 = getelementptr i32, i32* %p, i32 0
  store i32 %l6, i32* %p0
  %p1 = getelementptr i32, i32* %p, i32 1
  store i32 %h6, i32* %p1
  %p2 = getelementptr i32, i32* %p, i32 2
  store i32 %h5, i32* %p2
  %p3 = getelementptr i32, i32* %p, i32 3
  store i32 %h3, i32* %p3
  ret void
}

; Not replaced: after two rounds, the first two elements may have the wrong order.
; CHECK-LABEL:    @unsorted(
; CHECK:          %l1 = call
; CHECK:          %h5 = call
define void @unsorted(i32* %p, i32 %a, i32 %b, i32 %c, i32 %d) {
  %l1 = call i32 @llvm.smin.i32(i32 %a, i32 %b)
  %h1 = call i32 @llvm.smax.i32(i32 %a, i32 %b)
  %l2 = call i32 @llvm.smin.i32(i32 %h1, i32 %c)
  %h2 = call i32 @llvm.smax.i32(i32 %h1, i32 %c)
  %l3 = call i32 @llvm.smin.i32(i32 %h2, i32 %d)
  %h3 = call i32 @llvm.smax.i32(i32 %h2, i32 %d)
  %l4 = call i32 @llvm.smin.i32(i32 %l1, i32 %l2)
  %h4 = call i32 @llvm.smax.i32(i32 %l1, i32 %l2)
  %l5 = call i32 @llvm.smin.i32(i32 %h4, i32 %l3)
  %h5 = call i32 @llvm.smax.i32(i32 %h4, i32 %l3)
  %p0 = getelementptr i32, i32* %p, i32 0
  store i32 %l4, i32* %p0
  %p1 = getelementptr i32, i32* %p, i32 1
  store i32 %l5, i32* %p1
  %p2 = getelementptr i32, i32* %p, i32 2
  store i32 %h5, i32* %p2
  %p3 = getelementptr i32, i32* %p, i32 3
  store i32 %h3, i32* %p3
  ret void
}
