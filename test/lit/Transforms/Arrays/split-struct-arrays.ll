; A member of an array of structures moves to an array of its own if all its indexes are constant, so
; that it is then promoted to registers.
; RUN: kclc-opt -run=kgpu-split-struct-arrays,sroa %s | FileCheck %s
target triple = "kgpu"

; CHECK-LABEL: @members(
; CHECK: alloca [4 x { i32, i32 }]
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
