; Bytes that are only copied move as words.
; RUN: kclc-opt -run=kgpu-word-loads %s | FileCheck %s
target triple = "kgpu"

; CHECK-LABEL: @copied(
; CHECK:       %[[WORDS:.*]] = load <4 x i32>, <4 x i32> addrspace(1)* %{{.*}}, align 4
; CHECK:       store <4 x i32> %[[WORDS]], <4 x i32> addrspace(1)* %{{.*}}, align 16
define void @copied(<16 x i8> addrspace(1)* %p, <16 x i8> addrspace(1)* %q) {
  %v = load <16 x i8>, <16 x i8> addrspace(1)* %p, align 4
  store <16 x i8> %v, <16 x i8> addrspace(1)* %q, align 16
  ret void
}

; Words have to be aligned on both sides.
; CHECK-LABEL: @unaligned(
; CHECK:       load <16 x i8>
; CHECK:       store <16 x i8>
define void @unaligned(<16 x i8> addrspace(1)* %p, <16 x i8> addrspace(1)* %q) {
  %v = load <16 x i8>, <16 x i8> addrspace(1)* %p, align 16
  store <16 x i8> %v, <16 x i8> addrspace(1)* %q, align 2
  ret void
}
