; Expands long copies and fills, and those of unknown length, to loops.
; RUN: kclc-opt -run=kgpu-memory-loops %s | FileCheck %s
target triple = "kgpu"

; The last byte is left to instruction selection. It is after 16 pieces of 64 bytes.
; CHECK-LABEL: @known(
; CHECK:       phi i32 [ 16, %0 ]
; CHECK:       store <16 x i32> <i32 16843009,
; CHECK:       call void @llvm.memset{{.*}} align 64 %{{.*}}, i8 1, i32 1, i1 false)
define void @known(i8 addrspace(1)* %to) {
  call void @llvm.memset.p1i8.i32(i8 addrspace(1)* align 128 %to, i8 1, i32 1025, i1 false)
  ret void
}

; If source and destination may overlap, the loop has to begin at the right end.
; CHECK-LABEL: @moved(
; CHECK:       icmp ult i8 addrspace(1)* %from, %to
; CHECK-NOT:   call
; CHECK:       ret
define void @moved(i8 addrspace(1)* %to, i8 addrspace(1)* %from, i32 %n) {
  call void @llvm.memmove.p1i8.p1i8.i32(i8 addrspace(1)* %to, i8 addrspace(1)* %from, i32 %n, i1 false)
  ret void
}

; CHECK-LABEL: @short(
; CHECK-NEXT:  call void @llvm.memset
define void @short(i8 addrspace(1)* %to) {
  call void @llvm.memset.p1i8.i32(i8 addrspace(1)* align 4 %to, i8 1, i32 64, i1 false)
  ret void
}
declare void @llvm.memset.p1i8.i32(i8 addrspace(1)*, i8, i32, i1)
declare void @llvm.memmove.p1i8.p1i8.i32(i8 addrspace(1)*, i8 addrspace(1)*, i32, i1)
