; Lanes reconverge in one block at the end of each iteration: the code that a lane executes before
; it leaves the loop remains part of the loop.
; RUN: kclc-opt -run=kgpu-keep-loop-exits %s | FileCheck %s
; After block ordering, lanes leave the loop from where
; they are, and a single block branches to the header.
; RUN: kclc-opt -run=kgpu-keep-loop-exits,kgpu-block-order %s | FileCheck %s --check-prefix=OPEN
target triple = "kgpu"

; CHECK-LABEL: @lock
; CHECK: found:
; CHECK-NEXT: atomicrmw
; CHECK-NEXT: br label %[[GATE:[0-9]+]]
; CHECK: [[GATE]]:
; CHECK-NEXT: phi i32 {{.*}}[ 1, %found ]
; CHECK-NEXT: call void @llvm.kgpu.loop.gate()
; CHECK-NEXT: switch i32 %{{.*}}, label %start [
; CHECK-NEXT: i32 1, label %end

; OPEN-LABEL: @lock
; OPEN: found:
; OPEN-NEXT: atomicrmw
; OPEN-NEXT: br label %end
; OPEN: br label %start
; OPEN-NOT: call void @llvm.kgpu.loop.gate
define void @lock(i32* %lock) {
  br label %start
start:
  %old = atomicrmw xchg i32* %lock, i32 1 monotonic
  %free = icmp eq i32 %old, 0
  br i1 %free, label %found, label %next
found:
  %one = atomicrmw xchg i32* %lock, i32 0 monotonic
  br label %end
next:
  br label %start
end:
  ret void
}

; CHECK-LABEL: @alone
; CHECK-NOT: call void @llvm.kgpu.loop.gate
define void @alone(i32* %p) {
  br label %start
start:
  %x = load i32, i32* %p
  %more = icmp eq i32 %x, 0
  br i1 %more, label %start, label %end
end:
  ret void
}
