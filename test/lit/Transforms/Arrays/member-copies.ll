; Copies of up to 8 bytes are split into members, before InstCombine replaces them with an integer.
; RUN: kclc-opt -run=kgpu-member-copies %s | FileCheck %s
target triple = "kgpu"

%pixel = type { i8, i8, [2 x i8] }
%gap = type { i8, i16 }

; CHECK-LABEL: @members(
; CHECK-NOT: memcpy
; CHECK-COUNT-4: load i8, i8 addrspace(1)* {{.*}}, align 1
; CHECK-COUNT-4: store i8
; CHECK-NOT: memcpy
define void @members(%pixel* %to, %pixel addrspace(1)* %from) {
  %a = bitcast %pixel* %to to i8*
  %b = bitcast %pixel addrspace(1)* %from to i8 addrspace(1)*
  call void @llvm.memcpy.p0i8.p1i8.i32(i8* %a, i8 addrspace(1)* %b, i32 4, i1 false)
  ret void
}

; The structure may be a member of a union, which uses the byte that it leaves out.
; CHECK-LABEL: @padding(
; CHECK: call void @llvm.memcpy
define void @padding(%gap* %to, %gap addrspace(1)* %from) {
  %a = bitcast %gap* %to to i8*
  %b = bitcast %gap addrspace(1)* %from to i8 addrspace(1)*
  call void @llvm.memcpy.p0i8.p1i8.i32(i8* %a, i8 addrspace(1)* %b, i32 4, i1 false)
  ret void
}

declare void @llvm.memcpy.p0i8.p1i8.i32(i8*, i8 addrspace(1)*, i32, i1)
