; Splits constants off the index, since memory instructions can add them.
; RUN: kclc-opt -run=kgpu-split-gep-offsets %s | FileCheck %s
target datalayout = "e-p:32:32-p1:64:64"
target triple = "kgpu_64"

; CHECK-LABEL: @f(
; CHECK:       %[[WIDE:.*]] = sext i32 %x to i64
; CHECK:       %[[START:.*]] = getelementptr i32, i32 addrspace(1)* %p, i64 %[[WIDE]]
; CHECK:       getelementptr i32, i32 addrspace(1)* %[[START]], i64 5
; An addition that may wrap in 32 bits has to remain.
; CHECK:       %sum = add i32 %x, 5
; CHECK:       %wide = zext i32 %sum to i64
; CHECK:       getelementptr i32, i32 addrspace(1)* %p, i64 %wide
define void @f(i32 addrspace(1)* %p, i32 %x) {
  %near = add nsw i32 %x, 5
  %index = sext i32 %near to i64
  %a = getelementptr i32, i32 addrspace(1)* %p, i64 %index
  store i32 1, i32 addrspace(1)* %a
  %sum = add i32 %x, 5
  %wide = zext i32 %sum to i64
  %b = getelementptr i32, i32 addrspace(1)* %p, i64 %wide
  store i32 2, i32 addrspace(1)* %b
  ret void
}
