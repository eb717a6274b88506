; GVN forwards both stores, although neither path contains the address that the load uses.
; RUN: kclc-opt -run=gvn %s | FileCheck %s
target triple = "kgpu"

; CHECK-LABEL: @address_at_the_join(
; CHECK: phi i32 [ 2, %other ], [ 1, %first ]
; CHECK-NOT: load
define i32 @address_at_the_join(i32* noalias %w, i32* noalias %out, i32 %i, i1 %c) {
  br i1 %c, label %first, label %other
first:
  %a = getelementptr inbounds i32, i32* %w, i32 %i
  store i32 1, i32* %a
  store i32 1, i32* %out
  br label %join
other:
  %b = getelementptr inbounds i32, i32* %w, i32 %i
  store i32 2, i32* %b
  br label %join
join:
  %element = getelementptr inbounds i32, i32* %w, i32 %i
  %number = load i32, i32* %element
  ret i32 %number
}
