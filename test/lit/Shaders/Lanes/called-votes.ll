; A function counts the active lanes. Nine of them leave the loop that calls it after
; the first iteration, on a condition that is known before the loop. They must not
; diverge earlier: dst[i] = 64, or 64 + 3 * 55.
; RUN: %compute -O=3 %s | FileCheck %s

; CHECK:      dst[0] = 64
; CHECK-NEXT: dst[1] = 64
; CHECK-NEXT: dst[63] = 229
; CHECK-NEXT: dst[64] = 64
; CHECK-NEXT: dst[127] = 229

define internal i32 @together(i32 %x) noinline {
  %isEarly = icmp ult i32 %x, 9
  %one = zext i1 %isEarly to i32
  %sum = call i32 @llvm.kgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 %one)
  ret i32 %sum
}

define void @main() {
  %local = call i32 @llvm.opencl.get.local.id(i32 0)
  %isFirst = icmp ult i32 %local, 9
  br label %loop

loop:
  %n = phi i32 [ 0, %0 ], [ %next, %latch ]
  %sum = phi i32 [ 0, %0 ], [ %with, %latch ]
  %all = call i32 @together(i32 %n)
  %with = add i32 %sum, %all
  br i1 %isFirst, label %end, label %latch

latch:
  %next = add i32 %n, 1
  %goesOn = icmp ult i32 %next, 4
  br i1 %goesOn, label %loop, label %end

end:
  %x = uitofp i32 %with to float
  call void @result(float %x)
  ret void
}

declare i32 @llvm.kgpu.subgroup.reduce.int.i32(i32, i32, i32)
!kgpu.subgroupsize = !{!0}
!0 = !{i32 64}
