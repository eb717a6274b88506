; Loads elements of four bits as bytes.
; RUN: kclc-opt -run=kgpu-packed-elements %s | FileCheck %s
target triple = "kgpu"

; CHECK:      %[[BYTES:.*]] = load <4 x i8>, <4 x i8> addrspace(1)* %{{.*}}, align 4
; CHECK-NEXT: %[[BYTE:.*]] = extractelement <4 x i8> %[[BYTES]], i64 2
; CHECK-NEXT: %[[HIGH:.*]] = lshr i8 %[[BYTE]], 4
; CHECK-NEXT: trunc i8 %[[HIGH]] to i4
define i4 @element(<8 x i4> addrspace(1)* %p) {
  %v = load <8 x i4>, <8 x i4> addrspace(1)* %p, align 4
  %e = extractelement <8 x i4> %v, i32 5
  ret i4 %e
}
