; Options limit the arms that are speculated. A pixel
; that an arm discards is discarded after the branch.
; RUN: kclc-opt -run=speculate-arms %s | FileCheck %s
; RUN: kclc-opt -run=speculate-arms -bb-spec-threshold=2 %s | FileCheck %s --check-prefixes=CHECK,TWO
; RUN: kclc-opt -run=speculate-arms -new-gen-sel=false %s | FileCheck %s --check-prefix=OFF
target triple = "kgpu"

; OFF-NOT: {{ }}select
; OFF-NOT: or i1

; CHECK-LABEL: @hinted(
; CHECK: %sum = add
; CHECK-NEXT: %cross = shufflevector
; CHECK-NEXT: select i1 %c, <2 x i32> %sum, <2 x i32> %cross
; CHECK-NEXT: br i1 %c
define <2 x i32> @hinted(i1 %c, <2 x i32> %x) #0 {
  br i1 %c, label %add, label %swap
add:
  %sum = add <2 x i32> %x, <i32 3, i32 4>
  br label %end
swap:
  %cross = shufflevector <2 x i32> %x, <2 x i32> undef, <2 x i32> <i32 1, i32 0>
  br label %end
end:
  %r = phi <2 x i32> [ %sum, %add ], [ %cross, %swap ]
  ret <2 x i32> %r
}

; Two instructions in an arm are only speculated with a suitable limit.
; CHECK-LABEL: @plain(
; TWO: select i1 %c, i32 0, i32 %b
define i32 @plain(i1 %c, i32 %x) {
  br i1 %c, label %end, label %arm
arm:
  %a = add i32 %x, 3
  %b = xor i32 %a, %x
  br label %end
end:
  %r = phi i32 [ 0, %0 ], [ %b, %arm ]
  ret i32 %r
}

; A multiplication is too expensive, and stores are never speculated.
; CHECK-LABEL: @dear(
; CHECK-NOT: select
define i32 @dear(i1 %c, i1 %d, i32 %x, i32* %p) #0 {
  br i1 %c, label %multiply, label %then
multiply:
  %a = mul i32 %x, %x
  br label %then
then:
  %r = phi i32 [ 0, %0 ], [ %a, %multiply ]
  br i1 %d, label %write, label %end
write:
  store i32 %x, i32* %p
  br label %end
end:
  ret i32 %r
}

; CHECK-LABEL: @discards(
; CHECK: %[[BOTH:.*]] = or i1 %d, %c
; CHECK-NEXT: call void @llvm.kgpu.kill(i1 %[[BOTH]])
; CHECK: %[[LOW:.*]] = select i1 %c, i1 %low, i1 false
; CHECK: %[[CHOICE:.*]] = select i1 %c, i32 %a, i32 %x
; CHECK: %discarded = phi i1 [ %[[LOW]], %arm ], [ %[[LOW]], %0 ]
; CHECK: call void @llvm.kgpu.kill(i1 %discarded)
define i32 @discards(i1 %c, i1 %d, i32 %x) {
  call void @llvm.kgpu.kill(i1 %c)
  call void @llvm.kgpu.kill(i1 %d)
  br i1 %c, label %arm, label %end
arm:
  %a = add i32 %x, 3
  %low = icmp slt i32 %a, 9
  call void @llvm.kgpu.kill(i1 %low)
  br label %end
end:
  %r = phi i32 [ %x, %0 ], [ %a, %arm ]
  ret i32 %r
}
declare void @llvm.kgpu.kill(i1)

attributes #0 = { "kgpu.attr"="kernel SchedulerHint 1" }
