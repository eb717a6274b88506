; Lanes leave a loop one after the other, and shuffle in it. After the loop, all lanes
; are active again, so the same shuffle isn't redundant. dst[i] = the neighbour's index
; in the group.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 1
; CHECK-NEXT: dst[1] = 0
; CHECK-NEXT: dst[63] = 62
; CHECK-NEXT: dst[64] = 1
; CHECK-NEXT: dst[127] = 62

define void @main() {
  %local = call i32 @llvm.opencl.get.local.id(i32 0)
  %lane = call i32 @llvm.kgpu.get.fiber.id()
  br label %loop

loop:
  %n = phi i32 [ 0, %0 ], [ %next, %loop ]
  %sum = phi i32 [ 0, %0 ], [ %more, %loop ]
  %early = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %local, i32 1, i32 0, i32 %local, i32 4, i32 %lane)
  %more = add i32 %sum, %early
  %next = add i32 %n, 1
  %goesOn = icmp ult i32 %n, %local
  br i1 %goesOn, label %loop, label %end

end:
  %late = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %local, i32 1, i32 0, i32 %local, i32 4, i32 %lane)
  ; Always false: no lane has such a large sum.
  %isLarge = icmp ugt i32 %more, 1000000
  %number = select i1 %isLarge, i32 0, i32 %late
  %x = uitofp i32 %number to float
  call void @result(float %x)
  ret void
}

declare i32 @llvm.kgpu.get.fiber.id()
declare i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32, i32, i32, i32, i32, i32)
