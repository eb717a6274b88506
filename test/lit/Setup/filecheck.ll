; RUN: opt -S -passes=instsimplify %s | FileCheck %s
; CHECK: ret i32 3
define i32 @three() {
  %sum = add i32 1, 2
  ret i32 %sum
}
