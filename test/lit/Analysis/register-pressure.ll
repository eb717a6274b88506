; RUN: kclc-opt -run=IRRegisterPressureAnalysis,IRRegisterPressureAnalysis %s | FileCheck %s

; The module has one record for each function, even if the analysis runs several times. It contains
; five numbers for each block: peak, live-in, live-through, the peak of values that are only live
; inside of the block, and values that are defined here and live-out.
; CHECK: !kgpu.ir.register.pressure = !{![[ONE:[0-9]+]], ![[LOOP:[0-9]+]]}

; Four 16-bit values and two bytes need three registers.
define void @one_block(i16* %p, i8* %q) {
; CHECK-DAG: ![[ONE]] = !{void (i16*, i8*)* @one_block, ![[ONLY:[0-9]+]]}
; CHECK-DAG: ![[ONLY]] = !{!"", i32 3, i32 0, i32 0, i32 3, i32 0}
  %a = load volatile i16, i16* %p
  %b = load volatile i16, i16* %p
  %c = load volatile i16, i16* %p
  %d = load volatile i16, i16* %p
  %e = load volatile i8, i8* %q
  %f = load volatile i8, i8* %q
  store volatile i8 %f, i8* %q
  store volatile i8 %e, i8* %q
  store volatile i16 %d, i16* %p
  store volatile i16 %c, i16* %p
  store volatile i16 %b, i16* %p
  store volatile i16 %a, i16* %p
  ret void
}

; The vector is live through the loop. The operand of a PHI is live-in in the block of the PHI, and
; live-out in the predecessor.
define void @loop(<4 x float>* %p, i32 %n) {
; CHECK-DAG: ![[LOOP]] = !{void (<4 x float>*, i32)* @loop, ![[ENTRY:[0-9]+]], ![[BODY:[0-9]+]], ![[END:[0-9]+]]}
; CHECK-DAG: ![[ENTRY]] = !{!"entry", i32 5, i32 1, i32 1, i32 -1, i32 5}
entry:
  %v = load <4 x float>, <4 x float>* %p
  %first = add i32 %n, 1
  br label %body
; CHECK-DAG: ![[BODY]] = !{!"body", i32 6, i32 5, i32 5, i32 1, i32 0}
body:
  %i = phi i32 [ %first, %entry ], [ %next, %body ]
  %next = sub i32 %i, 1
  %more = icmp ne i32 %next, 0
  br i1 %more, label %body, label %end
; CHECK-DAG: ![[END]] = !{!"end", i32 4, i32 4, i32 0, i32 4, i32 0}
end:
  store <4 x float> %v, <4 x float>* %p
  ret void
}
