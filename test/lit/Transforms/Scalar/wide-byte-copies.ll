; Byte vectors that are only copied are loaded as words. With an option, others are, too.
; RUN: kclc-opt -run=kgpu-wide-byte-copies %s | FileCheck %s --check-prefixes=CHECK,COPIES
; RUN: kclc-opt -run=kgpu-wide-byte-copies -enable-vload-opt %s | FileCheck %s --check-prefixes=CHECK,ALL
target triple = "kgpu"

; CHECK-LABEL: @copied(
; CHECK:       %[[WORDS:.*]] = load <4 x i32>, <4 x i32> addrspace(1)* %{{.*}}, align 4
; CHECK:       store <4 x i32> %[[WORDS]], <4 x i32> addrspace(1)* %{{.*}}, align 16
define void @copied(<16 x i8> addrspace(1)* %p, <16 x i8> addrspace(1)* %q) {
  %v = load <16 x i8>, <16 x i8> addrspace(1)* %p, align 4
  store <16 x i8> %v, <16 x i8> addrspace(1)* %q, align 16
  ret void
}

; Both addresses have to be aligned to words.
; CHECK-LABEL: @unaligned(
; COPIES:      load <16 x i8>
; CHECK:       store <16 x i8>
define void @unaligned(<16 x i8> addrspace(1)* %p, <16 x i8> addrspace(1)* %q) {
  %v = load <16 x i8>, <16 x i8> addrspace(1)* %p, align 16
  store <16 x i8> %v, <16 x i8> addrspace(1)* %q, align 2
  ret void
}

; CHECK-LABEL: @widened(
; COPIES:      load <16 x i8>
; ALL:         %[[WORDS:.*]] = load <4 x i32>, <4 x i32> addrspace(1)* %{{.*}}, align 16
; ALL-NEXT:    %[[BYTES:.*]] = bitcast <4 x i32> %[[WORDS]] to <16 x i8>
; ALL-NEXT:    zext <16 x i8> %[[BYTES]]
define <16 x i32> @widened(<16 x i8> addrspace(1)* %p) {
  %v = load <16 x i8>, <16 x i8> addrspace(1)* %p
  %w = zext <16 x i8> %v to <16 x i32>
  ret <16 x i32> %w
}

; Not widened, since only a few of the bytes are used.
; CHECK-LABEL: @few(
; CHECK:       load <8 x i8>
define i8 @few(<8 x i8> addrspace(1)* %p) {
  %v = load <8 x i8>, <8 x i8> addrspace(1)* %p
  %a = extractelement <8 x i8> %v, i32 1
  %b = extractelement <8 x i8> %v, i32 5
  %sum = add i8 %a, %b
  ret i8 %sum
}

; Misaligned words are loaded as vectors of their parts.
; CHECK-LABEL: @misaligned(
; CHECK:       %[[BYTES:.*]] = load <4 x i8>, <4 x i8> addrspace(1)* %{{.*}}, align 1
; CHECK-NEXT:  extractelement <4 x i8> %[[BYTES]], i64 3
; CHECK:       store <4 x i8> %[[BYTES]], <4 x i8> addrspace(1)* %{{.*}}, align 1
define i8 @misaligned(i32 addrspace(1)* %p, i32 addrspace(1)* %q) {
  %v = load i32, i32 addrspace(1)* %p, align 1
  %shifted = lshr i32 %v, 24
  %last = trunc i32 %shifted to i8
  store i32 %v, i32 addrspace(1)* %q, align 1
  ret i8 %last
}

; The complete word is needed.
; CHECK-LABEL: @word(
; CHECK:       load i32
define i32 @word(i32 addrspace(1)* %p, i32 addrspace(1)* %q) {
  %v = load i32, i32 addrspace(1)* %p, align 1
  store i32 %v, i32 addrspace(1)* %q, align 1
  ret i32 %v
}

; Null pointers have the largest alignment.
; CHECK-LABEL: @null(
; CHECK:       load i64
define void @null(i64 addrspace(1)* %q) {
  %v = load i64, i64 addrspace(1)* null, align 2147483648
  store i64 %v, i64 addrspace(1)* %q, align 8
  ret void
}
