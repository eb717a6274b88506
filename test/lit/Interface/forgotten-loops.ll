; The inner loop never repeats. Two passes forget what ScalarEvolution knows about it, and the
; last one deletes it: then no SCEV of the outer loop may refer to it. %odd is there so that a
; pass asks for the SCEV of %sum between them. The variable fills freed memory, so that reading
; it crashes.
; RUN: env MALLOC_PERTURB_=165 kclc-opt -run=kgpu-narrow-inductions,indvars,loop-deletion %s | FileCheck %s

; CHECK: define i64 @search
; CHECK-NOT: phi i64
define i64 @search(i32 %first, i32 %size, i32 %base, i32 %next, i64 %result) {
entry:
  br label %outer

outer:
  %count = phi i32 [ 0, %entry ], [ %newcount, %latch ]
  %total = phi i32 [ 0, %entry ], [ %newtotal, %latch ]
  %empty = icmp eq i32 %size, 0
  br i1 %empty, label %latch, label %before

before:
  br label %inner

inner:
  %k = phi i64 [ 0, %before ], [ %step, %again ]
  %steps = phi i32 [ %count, %before ], [ %more, %again ]
  %part = phi i32 [ %total, %before ], [ %sum, %again ]
  %places = phi i32 [ %base, %before ], [ %place, %again ]
  %more = add nsw i32 %steps, 1
  %full = icmp sgt i32 %steps, 599
  br i1 %full, label %end, label %body

body:
  %half = lshr i64 %k, 1
  %word = trunc i64 %half to i32
  %sum = add i32 %part, %word
  %high = and i64 %k, 65408
  %none = icmp eq i64 %high, 0
  %small = icmp ult i64 %k, 100
  %found = or i1 %small, %none
  br i1 %found, label %leave, label %again

again:
  %low = trunc i64 %k to i32
  %place = add i32 %places, %low
  %step = add i64 %k, 1
  %odd = and i32 %sum, 1
  br label %inner

leave:
  %lastcount = phi i32 [ %more, %body ]
  br label %latch

latch:
  %newtotal = phi i32 [ %next, %leave ], [ %total, %outer ]
  %newcount = phi i32 [ %lastcount, %leave ], [ %count, %outer ]
  br label %outer

end:
  ret i64 %result
}
