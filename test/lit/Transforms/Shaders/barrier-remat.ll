; Rematerialises cheap values after a barrier if the code before it needs all registers that a large
; work-group has. Loads remain, since memory may have changed.
; RUN: kclc-opt -run=kgpu-barrier-remat %s | FileCheck %s
target triple = "kgpu"

; CHECK:      %word = load i32, i32* %p
; CHECK:      call void @llvm.kstr.barrier
; CHECK:      call void @llvm.kstr.barrier
; CHECK-NEXT: %[[AGAIN:.*]] = mul i32 %x, 5
; CHECK-NOT:  load
; CHECK:      add i32 %[[AGAIN]], %word
define void @main(i32 %x, i32* %p, <40 x i32>* %many) {
  call void @llvm.opencl.reqd.work.group.size(i32 1024, i32 1, i32 1)
  %simple = mul i32 %x, 5
  %word = load i32, i32* %p
  store i32 %simple, i32* %p
  call void @llvm.kstr.barrier(i32 1)
  %v = load volatile <40 x i32>, <40 x i32>* %many
  store volatile <40 x i32> %v, <40 x i32>* %many
  call void @llvm.kstr.barrier(i32 1)
  %sum = add i32 %simple, %word
  store i32 %sum, i32* %p
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare void @llvm.kstr.barrier(i32)
