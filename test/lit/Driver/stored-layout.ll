; The stored module of an application, compiled when a private pointer occupied 4 bytes in memory.
; It can be linked and works, unless a structure or array contains such pointers.
; RUN: mkdir -p %t && llvm-as %s -o %t/k.bc
; RUN: echo '{"kernels": [{"file": "k.bc", "kernel": "k", "global": [1], "local": [1], "args": [' \
; RUN:   '{"kind": "buffer", "access": "inout", "type": "int", "count": 2, "init": ["values", 7, 2]}]}]}' >%t/index.json
; RUN: run-kernels %t %t --form=64 && FileCheck %s <%t/k.txt
; RUN: sed 's/{ i32, i64 }/{ i32, i32* }/' %s | llvm-as -o %t/pointers.bc
; RUN: not kclc --link --64 --print=log %t/pointers.bc 2>&1 | FileCheck %s --check-prefix=POINTERS

; CHECK: 00000009 00000002
; POINTERS: Compiled for other pointer sizes

target datalayout = "e-p0:32:32-p1:64:64-p2:64:64-p3:32:32-p4:64:64-f16:16:16-f32:32:32-i64:64:64-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "k720v1_64"

%S = type { i32, i64 }

define i32 @sum(i32* %number, %S* %structure) noinline {
  %place = alloca i32*, align 4
  store i32* %number, i32** %place, align 4
  %a = load i32*, i32** %place, align 4
  %x = load i32, i32* %a
  %b = getelementptr %S, %S* %structure, i32 0, i32 0
  %y = load i32, i32* %b
  %s = add i32 %x, %y
  ret i32 %s
}

define spir_kernel void @k(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  %number = alloca i32
  %structure = alloca %S
  %x = load i32, i32 addrspace(1)* %p
  store i32 %x, i32* %number
  %next = getelementptr i32, i32 addrspace(1)* %p, i64 1
  %y = load i32, i32 addrspace(1)* %next
  %first = getelementptr %S, %S* %structure, i32 0, i32 0
  store i32 %y, i32* %first
  %s = call i32 @sum(i32* %number, %S* %structure)
  store i32 %s, i32 addrspace(1)* %p
  ret void
}

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*)* @k, !1, !2, !3, !4, !5}
!1 = !{!"arg_name_type", !"int*"}
!2 = !{!"arg_name", !"p"}
!3 = !{!"arg_type_qual", !""}
!4 = !{!"kernel_index", i32 1}
!5 = !{!"kernel_sampler_usage", i32 0}
