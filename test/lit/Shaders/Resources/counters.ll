; Atomic counters in the first word of each structure. Drivers don't pass the index of
; that word, but the hardware reads the next register as the index nevertheless. Each
; structure has eight words, and eight work-items increment its counter.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 1.12104e-44
; CHECK-NEXT: dst[1] = 1

define void @main() {
  %i = call i32 @item()
  %n = lshr i32 %i, 3
  %first = and i32 %i, 7
  %is.first = icmp eq i32 %first, 0
  br i1 %is.first, label %clear, label %count
clear:
  %none = insertelement <1 x i32> undef, i32 0, i32 0
  call void @llvm.kgpu.store.uav.i32.v1i32(i32 4, i32 -1, i32 1, i32 %n, <1 x i32> %none)
  br label %count
count:
  call void @llvm.kgpu.work.group.barrier(i32 2, i32 2)
  %old = call i32 @llvm.kgpu.atomic.op.uav.i32(i32 4, i32 -1, i32 1, i32 1, i32 %n, i32 0, i32 0, i32 0)
  ret void
}

declare i32 @llvm.kgpu.atomic.op.uav.i32(i32, i32, i32, i32, i32, i32, i32, i32)
declare void @llvm.kgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>)
declare void @llvm.kgpu.work.group.barrier(i32, i32)
