; A member of an array of structures moves to an array of its own if all its indexes are constant, so
; that it is then promoted to registers.
; RUN: kclc-opt -run=kgpu-split-struct-arrays,sroa,early-cse %s | FileCheck %s
target triple = "kgpu"

; The other member doesn't need the whole structures either.
; CHECK-LABEL: @members(
; CHECK: alloca [4 x i32]
; CHECK-NOT: alloca
; CHECK: add i32 %x, 7
define i32 @members(i32 %n, i32 %i) {
  %a = alloca [4 x { i32, i32 }], align 4
  %x0 = getelementptr [4 x { i32, i32 }], [4 x { i32, i32 }]* %a, i32 0, i32 0, i32 0
  %x3 = getelementptr [4 x { i32, i32 }], [4 x { i32, i32 }]* %a, i32 0, i32 3, i32 0
  %xi = getelementptr [4 x { i32, i32 }], [4 x { i32, i32 }]* %a, i32 0, i32 %i, i32 0
  %y2 = getelementptr [4 x { i32, i32 }], [4 x { i32, i32 }]* %a, i32 0, i32 2, i32 1
  store i32 %n, i32* %x0
  store i32 %i, i32* %x3
  store i32 7, i32* %y2
  %x = load i32, i32* %xi
  %y = load i32, i32* %y2
  %sum = add i32 %x, %y
  ret i32 %sum
}

; One access can load both members at the index, even if one of them is a copy of other memory.
; CHECK-LABEL: @together(
; CHECK: alloca [2 x { i32, i32 }]
; CHECK-NOT: alloca
define i32 @together(i32* %from, i32 %n, i32 %i) {
  %a = alloca [2 x { i32, i32 }], align 4
  %x0 = getelementptr [2 x { i32, i32 }], [2 x { i32, i32 }]* %a, i32 0, i32 0, i32 0
  %x1 = getelementptr [2 x { i32, i32 }], [2 x { i32, i32 }]* %a, i32 0, i32 1, i32 0
  %y1 = getelementptr [2 x { i32, i32 }], [2 x { i32, i32 }]* %a, i32 0, i32 1, i32 1
  %xi = getelementptr [2 x { i32, i32 }], [2 x { i32, i32 }]* %a, i32 0, i32 %i, i32 0
  %yi = getelementptr [2 x { i32, i32 }], [2 x { i32, i32 }]* %a, i32 0, i32 %i, i32 1
  %from1 = getelementptr i32, i32* %from, i32 1
  %copy0 = load i32, i32* %from
  %copy1 = load i32, i32* %from1
  store i32 %copy0, i32* %x0
  store i32 %copy1, i32* %x1
  store i32 %n, i32* %y1
  %x = load i32, i32* %xi
  %y = load i32, i32* %yi
  %sum = add i32 %x, %y
  ret i32 %sum
}

; Adjacent elements share the sum of the variables.
; CHECK-LABEL: @window(
; CHECK: add i32 1, %x
define i32 @window(i32 %i, i32 %j) {
  %a = alloca [8 x { i32, i32 }], align 4
  %u = and i32 %i, 3
  %v = and i32 %j, 3
  %x = add i32 %u, %v
  %x1 = add i32 %x, 1
  %p0 = getelementptr [8 x { i32, i32 }], [8 x { i32, i32 }]* %a, i32 0, i32 %x, i32 0
  %p1 = getelementptr [8 x { i32, i32 }], [8 x { i32, i32 }]* %a, i32 0, i32 %x1, i32 0
  %y2 = getelementptr [8 x { i32, i32 }], [8 x { i32, i32 }]* %a, i32 0, i32 2, i32 1
  store i32 %i, i32* %p0
  store i32 %j, i32* %p1
  store i32 7, i32* %y2
  %first = load i32, i32* %p0
  %y = load i32, i32* %y2
  %sum = add i32 %first, %y
  ret i32 %sum
}
