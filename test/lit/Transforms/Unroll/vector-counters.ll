; ScalarEvolution evaluates the iterations of such loops to find the trip count: 101 at most by
; default, and this loop exits in the last of them.
; RUN: kclc-opt -run=vector-counters,scalar-evolution -analyze %s | FileCheck %s
; RUN: kclc-opt -run=vector-counters,scalar-evolution -analyze -scalar-evolution-max-iterations=100 %s | FileCheck %s --check-prefix=LESS
; CHECK: Loop %loop: backedge-taken count is 100
; LESS: Loop %loop: Unpredictable backedge-taken count.
target triple = "kgpu"

define void @hundred() {
start:
  %first = insertelement <2 x float> undef, float 0.0, i32 0
  br label %loop
loop:
  %v = phi <2 x float> [ %first, %start ], [ %next, %body ]
  %x = extractelement <2 x float> %v, i32 0
  %more = fcmp olt float %x, 50.0
  br i1 %more, label %body, label %end
body:
  %next = fadd <2 x float> %v, <float 0.5, float 1.0>
  br label %loop
end:
  ret void
}
