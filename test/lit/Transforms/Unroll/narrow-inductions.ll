; Narrows 64-bit induction variables to 32 bits where that makes no difference.
; RUN: kclc-opt -run=kgpu-narrow-inductions,dce %s | FileCheck %s
target triple = "kgpu"

; for (ulong k = 0; k < 9; ++k) out[k] = k
; CHECK-LABEL: @known(
; CHECK:       loop:
; CHECK-NEXT:    %[[K:.*]] = phi i32
; CHECK:         %[[NEXT:.*]] = add nuw i32 %[[K]], 1
; CHECK:         icmp ult i32 %[[NEXT]], 9
define void @known(i64* %out) {
start:
  br label %loop
loop:
  %k = phi i64 [ 0, %start ], [ %next, %loop ]
  %p = getelementptr i64, i64* %out, i64 %k
  store i64 %k, i64* %p
  %next = add i64 %k, 1
  %more = icmp ult i64 %next, 9
  br i1 %more, label %loop, label %end
end:
  ret void
}

; No object has more elements than the largest 32-bit integer, so the limit is clamped to that. The
; increment may exceed it, and saturates.
; CHECK-LABEL: @accessed(
; CHECK:         %[[LIMIT:.*]] = call i64 @llvm.umin.i64(i64 %n, i64 4294967295)
; CHECK:         %[[SHORT:.*]] = trunc i64 %[[LIMIT]] to i32
; CHECK:         %[[NEXT:.*]] = call i32 @llvm.kgpu.uadd.sat.i32(i32 %{{.*}}, i32 %
; CHECK:         icmp ult i32 %[[NEXT]], %[[SHORT]]
define void @accessed(i32* %out, i32 %first, i32 %step, i64 %n) {
start:
  %from = zext i32 %first to i64
  %by = zext i32 %step to i64
  br label %loop
loop:
  %k = phi i64 [ %from, %start ], [ %next, %loop ]
  %p = getelementptr i32, i32* %out, i64 %k
  store i32 1, i32* %p
  %next = add i64 %k, %by
  %more = icmp ult i64 %next, %n
  br i1 %more, label %loop, label %end
end:
  ret void
}

; Not narrowed: without a memory access, the induction variable may exceed 32 bits.
; CHECK-LABEL: @free(
; CHECK:         phi i64
; CHECK:         icmp ult i64
define i64 @free(i64 %n) {
start:
  br label %loop
loop:
  %k = phi i64 [ 0, %start ], [ %next, %loop ]
  %sum = phi i64 [ 0, %start ], [ %square, %loop ]
  %square = xor i64 %sum, %k
  %next = add i64 %k, 3
  %more = icmp ult i64 %next, %n
  br i1 %more, label %loop, label %end
end:
  ret i64 %square
}

; With a constant step, the value after the last element is known to fit, too.
; CHECK-LABEL: @negative(
; CHECK:         call i64 @llvm.smax.i64(i64 %n, i64 0)
; CHECK:         add nuw i32
; CHECK:         icmp ult i32
define void @negative(i32* %out, i64 %n) {
start:
  br label %loop
loop:
  %k = phi i64 [ 0, %start ], [ %next, %loop ]
  %p = getelementptr i32, i32* %out, i64 %k
  store i32 1, i32* %p
  %next = add i64 %k, 1
  %more = icmp slt i64 %next, %n
  br i1 %more, label %loop, label %end
end:
  ret void
}

; A value that is compared after the loop isn't available before it.
; CHECK-LABEL: @behind(
; CHECK:       end:
; CHECK:         %square = mul i64 %m, %m
; CHECK:         icmp ult i64 %{{.*}}, %square
define i1 @behind(i32* %out, i64 %n, i64 %m) {
start:
  br label %loop
loop:
  %k = phi i64 [ 0, %start ], [ %next, %loop ]
  %p = getelementptr i32, i32* %out, i64 %k
  store i32 1, i32* %p
  %next = add i64 %k, 1
  %more = icmp ult i64 %next, %n
  br i1 %more, label %loop, label %end
end:
  %square = mul i64 %m, %m
  %less = icmp ult i64 %next, %square
  ret i1 %less
}

; for (uchar k = 0; k < n; k += 2) is an infinite loop if n is above 255.
; CHECK-LABEL: @bytes(
; CHECK:         phi i32
; CHECK-NOT:     i8
; CHECK:         %[[NEXT:.*]] = add nuw nsw i32 %{{.*}}, 2
; CHECK-NEXT:    icmp slt i32 %[[NEXT]], %n
define void @bytes(i32* %out, i32 %n) {
start:
  %any = icmp sgt i32 %n, 0
  br i1 %any, label %loop, label %end
loop:
  %k = phi i8 [ 0, %start ], [ %next, %loop ]
  %index = zext i8 %k to i32
  %p = getelementptr i32, i32* %out, i32 %index
  store i32 %index, i32* %p
  %next = add i8 %k, 2
  %wide = zext i8 %next to i32
  %more = icmp slt i32 %wide, %n
  br i1 %more, label %loop, label %end
end:
  ret void
}

; Not widened: the first increment may wrap from 255 to 0, since %from isn't compared before.
; CHECK-LABEL: @unasked(
; CHECK:         phi i8
; CHECK:         add i8
define void @unasked(i32* %out, i8 %from, i8 %n) {
start:
  br label %loop
loop:
  %k = phi i8 [ %from, %start ], [ %next, %loop ]
  %index = zext i8 %k to i32
  %p = getelementptr i32, i32* %out, i32 %index
  store i32 1, i32* %p
  %next = add i8 %k, 1
  %more = icmp ult i8 %next, %n
  br i1 %more, label %loop, label %end
end:
  ret void
}

; The last increment may reach 2^32, so it saturates.
; CHECK-LABEL: @near_limit(
; CHECK:         call i32 @llvm.kgpu.uadd.sat.i32(i32 %{{.*}}, i32 16)
define void @near_limit(i32* %out, i32 %n) {
start:
  %limit = zext i32 %n to i64
  br label %loop
loop:
  %k = phi i64 [ 4294967264, %start ], [ %next, %loop ]
  %word = trunc i64 %k to i32
  store volatile i32 %word, i32* %out
  %next = add i64 %k, 16
  %more = icmp ult i64 %next, %limit
  br i1 %more, label %loop, label %end
end:
  ret void
}

; for (ulong k = first; k < n; ++k) out[k - first] = k, whose indexes don't limit k.
; CHECK-LABEL: @relative(
; CHECK:         phi i64
define void @relative(i64* %out, i32 %first, i64 %n) {
start:
  %from = zext i32 %first to i64
  %back = sub nsw i64 0, %from
  br label %loop
loop:
  %k = phi i64 [ %from, %start ], [ %next, %loop ]
  %index = add nsw i64 %k, %back
  %p = getelementptr inbounds i64, i64* %out, i64 %index
  store i64 %k, i64* %p
  %next = add i64 %k, 1
  %more = icmp ult i64 %next, %n
  br i1 %more, label %loop, label %end
end:
  ret void
}
