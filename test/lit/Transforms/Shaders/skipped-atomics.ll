; An index of -1 is out of bounds: the atomic operation is skipped, and its result is 0.
; RUN: kclc-opt -run=skipoobatomics %s | FileCheck %s

; CHECK:      [[OUT:%.*]] = xor i1 %is.outside, true
; CHECK-NEXT: br i1 [[OUT]], label %[[IN:.*]], label %[[AFTER:.*]]
; CHECK:      [[IN]]:
; CHECK-NEXT: [[OLD:%.*]] = call i32 @llvm.kgpu.atomic.op.uav.i32(
; CHECK:      [[AFTER]]:
; CHECK-NEXT: [[R:%.*]] = phi i32 [ 0, %0 ], [ [[OLD]], %[[IN]] ]
; CHECK-NEXT: ret i32 [[R]]
define i32 @main(i1 %is.outside, i32 %i) {
  %at = select i1 %is.outside, i32 -1, i32 %i
  %old = call i32 @llvm.kgpu.atomic.op.uav.i32(i32 2, i32 -1, i32 1, i32 5, i32 %at, i32 3, i32 0, i32 0)
  ret i32 %old
}

declare i32 @llvm.kgpu.atomic.op.uav.i32(i32, i32, i32, i32, i32, i32, i32, i32)
