; With an option, duplicates a return into its predecessors.
; RUN: kclc-opt -run=kgpu-return-duplication -simplifycfg-dup-ret %s | FileCheck %s

; CHECK-LABEL: @choice(
; CHECK-DAG: ret i32 %x
; CHECK-DAG: ret i32 9
; CHECK-NOT: phi
define i32 @choice(i1 %c, i32 %x) {
  br i1 %c, label %a, label %b
a:
  br label %end
b:
  br label %end
end:
  %r = phi i32 [ %x, %a ], [ 9, %b ]
  ret i32 %r
}
