; Each of 64 work-items executes two nested loops one to four times. After the inner loop, all lanes
; that are still in the outer one reconverge, but not those that have left it: these can't take part
; in a combined atomic operation.
; RUN: run-shader --head=%S/../Shaders/Inputs/compute.ll %s | FileCheck %s
; RUN: run-shader --head=%S/../Shaders/Inputs/compute.ll --chip=0x06010000 %s | FileCheck %s

; 16 * (1 + 2 + 3 + 4)
; CHECK:      dst[0] = 160
; CHECK-NEXT: dst[1] = 160

@sum = internal addrspace(3) global i32 undef

define void @main() {
entry:
  %i = call i32 @item()
  %most = and i32 %i, 3
  store i32 0, i32 addrspace(3)* @sum
  call void @llvm.kstr.barrier(i32 1)
  br label %outer

outer:
  %a = phi i32 [ 0, %entry ], [ %a.next, %latch ]
  br label %inner

inner:
  %b = phi i32 [ 0, %outer ], [ %b.next, %inner ]
  %x = call float @source(i32 %b)
  %b.next = add i32 %b, 1
  %b.ends = icmp eq i32 %b, %most
  br i1 %b.ends, label %latch, label %inner

latch:
  ; Always 1, but computed from the last value that the inner loop has loaded.
  %last = fptoui float %x to i32
  %none = sub i32 %last, %most
  %one = add i32 %none, 1
  %old = call i32 @llvm.atomic.load.add.i32.p3i32(i32 addrspace(3)* @sum, i32 %one)
  %a.next = add i32 %a, 1
  %a.ends = icmp eq i32 %a, %most
  br i1 %a.ends, label %end, label %outer

end:
  call void @llvm.kstr.barrier(i32 1)
  %s = load i32, i32 addrspace(3)* @sum
  %f = uitofp i32 %s to float
  call void @result(float %f)
  ret void
}

declare void @llvm.kstr.barrier(i32)
declare i32 @llvm.atomic.load.add.i32.p3i32(i32 addrspace(3)*, i32)

!2000 = !{i32 64}
!kgpu.workgroup.size = !{!2000}
