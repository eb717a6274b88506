; Fully unrolls loop nests whose trip counts follow from constants, but not for
; LLVM's unroller.
; RUN: kclc-opt -run=kgpu-unroll-nests %s | FileCheck %s
target triple = "kgpu"

; for (int i = 0; i < 3; i++)
;   for (int k = i; k < 4; k++)
; CHECK-LABEL: @triangle(
; CHECK-COUNT-4: store volatile i32 0
; CHECK-COUNT-3: store volatile i32 1
; CHECK-COUNT-2: store volatile i32 2
; CHECK-NOT:   store
; CHECK:       ret void
define void @triangle(i32* %p) {
start:
  br label %outer
outer:
  %i = phi i32 [ 0, %start ], [ %i1, %latch ]
  br label %inner
inner:
  %k = phi i32 [ %i, %outer ], [ %k1, %inner ]
  %at = getelementptr i32, i32* %p, i32 %k
  store volatile i32 %i, i32* %at
  %k1 = add nuw nsw i32 %k, 1
  %more = icmp ult i32 %k1, 4
  br i1 %more, label %inner, label %latch
latch:
  %i1 = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %i1, 3
  br i1 %again, label %outer, label %end
end:
  ret void
}

; Not unrolled: both trip counts are constant.
; CHECK-LABEL: @square(
; CHECK:       %i = phi i32
; CHECK:       %k = phi i32
define void @square(i32* %p) {
start:
  br label %outer
outer:
  %i = phi i32 [ 0, %start ], [ %i1, %latch ]
  br label %inner
inner:
  %k = phi i32 [ 0, %outer ], [ %k1, %inner ]
  %at = getelementptr i32, i32* %p, i32 %k
  store volatile i32 %i, i32* %at
  %k1 = add nuw nsw i32 %k, 1
  %more = icmp ult i32 %k1, 4
  br i1 %more, label %inner, label %latch
latch:
  %i1 = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %i1, 3
  br i1 %again, label %outer, label %end
end:
  ret void
}

; for (int size = 1; size < 8; size *= 2)
;   for (int k = 0; k < 8; k += size)
;     if (*p == size) return size;
; CHECK-LABEL: @powers(
; CHECK-COUNT-14: load volatile i32
; CHECK-NOT:   load
; CHECK:       %[[RESULT:.*]] = phi i32 [ 1, {{.*}} [ 2, {{.*}} [ 4,
define i32 @powers(i32* %p) {
start:
  br label %outer
outer:
  %size = phi i32 [ 1, %start ], [ %double, %latch ]
  %big = icmp ult i32 %size, 8
  br i1 %big, label %inner, label %end
inner:
  %k = phi i32 [ 0, %outer ], [ %k1, %next ]
  %more = icmp ult i32 %k, 8
  br i1 %more, label %body, label %latch
body:
  %v = load volatile i32, i32* %p
  %same = icmp eq i32 %v, %size
  br i1 %same, label %found, label %next
next:
  %k1 = add i32 %k, %size
  br label %inner
latch:
  %double = shl i32 %size, 1
  br label %outer
found:
  ret i32 %size
end:
  ret i32 0
}

; Not unrolled: the lanes of a wave have to execute the same call together.
declare void @llvm.kgpu.loop.gate() convergent
; CHECK-LABEL: @together(
; CHECK:       %i = phi i32
define void @together(i32* %p) {
start:
  br label %outer
outer:
  %i = phi i32 [ 0, %start ], [ %i1, %latch ]
  br label %inner
inner:
  %k = phi i32 [ %i, %outer ], [ %k1, %inner ]
  call void @llvm.kgpu.loop.gate()
  %k1 = add nuw nsw i32 %k, 1
  %more = icmp ult i32 %k1, 4
  br i1 %more, label %inner, label %latch
latch:
  %i1 = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %i1, 3
  br i1 %again, label %outer, label %end
end:
  ret void
}
