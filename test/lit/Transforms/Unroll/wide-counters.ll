; Counters of fewer bits become words where they count the same then.
; RUN: kclc-opt -run=kgpu-wide-counters,dce %s | FileCheck %s
target triple = "kgpu"

; for (short k = 0; k < limit; ++k) out[k] = k, behind a first turn
; CHECK-LABEL: @limited(
; CHECK:       loop:
; CHECK-NEXT:    %[[K:.*]] = phi i32
; CHECK-NOT:     i16
; CHECK:         %[[NEXT:.*]] = add i32 %[[K]], 1
; CHECK-NEXT:    icmp slt i32 %[[NEXT]],
define void @limited(i32* %out, i16 %limit) {
  %any = icmp sgt i16 %limit, 0
  br i1 %any, label %start, label %end
start:
  %n = sext i16 %limit to i32
  br label %loop
loop:
  %k = phi i16 [ 0, %start ], [ %next, %loop ]
  %i = sext i16 %k to i32
  %p = getelementptr i32, i32* %out, i32 %i
  store i32 %i, i32* %p
  %next = add i16 %k, 1
  %wide = sext i16 %next to i32
  %more = icmp slt i32 %wide, %n
  br i1 %more, label %loop, label %end
end:
  ret void
}

; With a limit of 40000 it starts again at -32768.
; CHECK-LABEL: @endless(
; CHECK:         %k = phi i16
; CHECK:         icmp slt i32 %wide, %n
define void @endless(i32* %out, i32 %n) {
start:
  br label %loop
loop:
  %k = phi i16 [ 0, %start ], [ %next, %loop ]
  %i = sext i16 %k to i32
  %p = getelementptr i32, i32* %out, i32 %i
  store i32 %i, i32* %p
  %next = add i16 %k, 1
  %wide = sext i16 %next to i32
  %more = icmp slt i32 %wide, %n
  br i1 %more, label %loop, label %end
end:
  ret void
}
