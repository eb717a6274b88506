; Folds queries of chip properties to constants.
; RUN: kclc-opt -run=kgpu-chip-questions %s | FileCheck %s

; CHECK:      define i32 @f() {
; CHECK-NEXT:   %both = add i32 0, 1
; CHECK-NOT:  declare
define i32 @f() {
  %mask = call i32 @llvm.workaround.mask()
  %rounds = call i32 @llvm.flt.rounds()
  %both = add i32 %mask, %rounds
  ret i32 %both
}
declare i32 @llvm.workaround.mask()
declare i32 @llvm.flt.rounds()
