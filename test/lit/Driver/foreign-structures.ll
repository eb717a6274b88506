; Another front end has optimised this module: an index into the first member
; of a structure may stand for an access through a cast to all of it.
; RUN: mkdir -p %t && llvm-as %s -o %t/k.bc
; RUN: echo '{"kernels": [{"file": "k.bc", "kernel": "k", "options": "-run-prelink-opt-pass", "global": [8], "local": [8], "args": [' \
; RUN:   '{"kind": "buffer", "access": "out", "type": "int", "count": 8, "init": ["zero"]}]}]}' >%t/index.json
; RUN: run-kernels %t %t && FileCheck %s <%t/k.txt

; CHECK: 00000000 0000000a 00000014 0000001e 00000028 00000032 0000003c 00000046

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "k720v1"

%rows = type { [4 x i32], [4 x i32] }

define spir_kernel void @k(i32 addrspace(1)* %out) {
entry:
  %s = alloca %rows, align 4
  %i = call i32 @_Z13get_global_idj(i32 0)
  br label %fill

fill:
  %j = phi i32 [ 0, %entry ], [ %next, %fill ]
  %x = mul i32 %j, 10
  %p = getelementptr inbounds %rows, %rows* %s, i32 0, i32 0, i32 %j
  store i32 %x, i32* %p, align 4
  %next = add i32 %j, 1
  %done = icmp eq i32 %next, 8
  br i1 %done, label %read, label %fill

read:
  %low = and i32 %i, 3
  %q = getelementptr inbounds %rows, %rows* %s, i32 0, i32 0, i32 %low
  %first = load i32, i32* %q, align 4
  %r = getelementptr inbounds %rows, %rows* %s, i32 0, i32 1, i32 %low
  %second = load i32, i32* %r, align 4
  %is = icmp ult i32 %i, 4
  %y = select i1 %is, i32 %first, i32 %second
  %to = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i
  store i32 %y, i32 addrspace(1)* %to, align 4
  ret void
}

declare i32 @_Z13get_global_idj(i32)

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*)* @k, !1, !2, !3, !4}
!1 = !{!"arg_name_type", !"int*"}
!2 = !{!"arg_name", !"out"}
!3 = !{!"arg_type_qual", !""}
!4 = !{!"kernel_index", i32 1}
