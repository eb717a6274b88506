; kclc-opt runs passes by name, on text or bitcode.
; RUN: kclc-opt -run=instsimplify,dce %s | FileCheck %s
; RUN: llvm-as %s -o - | kclc-opt -run=dce | FileCheck --check-prefix=DCE %s
; RUN: not kclc-opt -run=no-such-pass %s 2>&1 | FileCheck --check-prefix=NAME %s

; CHECK: ret i32 3
; DCE: add i32 1, 2
; DCE-NOT: mul
; NAME: no pass is called 'no-such-pass'
define i32 @three() {
  %sum = add i32 1, 2
  %unused = mul i32 2, 3
  ret i32 %sum
}
