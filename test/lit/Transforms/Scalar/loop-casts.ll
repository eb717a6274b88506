; The vector PHI gets the type in which the loop adds, so that the bitcasts move out of the loop. A
; sum that the loop also uses as words keeps its bitcast.
; RUN: kclc-opt -run=ConjugateCodeMotion %s | FileCheck %s
; RUN: kclc-opt -run=ConjugateCodeMotion -disableCCM %s | FileCheck %s --check-prefix=OFF
target triple = "kgpu"

; CHECK-LABEL: @sums(
; CHECK:       bitcast <4 x i32> %first to <2 x i64>
; CHECK:       loop:
; CHECK-NEXT:  phi <2 x i64>
; CHECK-NOT:   bitcast
; CHECK:       end:
; CHECK-NEXT:  bitcast <2 x i64> %next to <4 x i32>
; OFF:         phi <4 x i32>
define <4 x i32> @sums(<4 x i32> %first, <2 x i64> %step, i32 %n) {
entry:
  br label %loop

loop:
  %v = phi <4 x i32> [ %first, %entry ], [ %words, %loop ]
  %i = phi i32 [ 0, %entry ], [ %i.next, %loop ]
  %pairs = bitcast <4 x i32> %v to <2 x i64>
  %next = add <2 x i64> %pairs, %step
  %words = bitcast <2 x i64> %next to <4 x i32>
  %i.next = add i32 %i, 1
  %more = icmp ult i32 %i.next, %n
  br i1 %more, label %loop, label %end

end:
  ret <4 x i32> %words
}

; CHECK-LABEL: @read(
; CHECK:       phi <2 x i64>
; CHECK:       [[W:%.*]] = bitcast <2 x i64> %next to <4 x i32>
; CHECK:       extractelement <4 x i32> [[W]]
define i32 @read(<2 x i64> %step) {
entry:
  br label %loop

loop:
  %v = phi <4 x i32> [ zeroinitializer, %entry ], [ %words, %loop ]
  %pairs = bitcast <4 x i32> %v to <2 x i64>
  %next = add <2 x i64> %pairs, %step
  %words = bitcast <2 x i64> %next to <4 x i32>
  %low = extractelement <4 x i32> %words, i32 0
  %more = icmp ult i32 %low, 100
  br i1 %more, label %loop, label %end

end:
  ret i32 %low
}
