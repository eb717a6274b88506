; A module of another front end: its kernel has a structure
; and a sampler as parameters, and prints a double.
; RUN: mkdir -p %t && llvm-as %s -o %t/k.bc
; RUN: echo '{"kernels": [{"file": "k.bc", "kernel": "k", "options": "-run-prelink-opt-pass", "global": [1], "local": [1], "prints": true, "args": [' \
; RUN:   '{"kind": "buffer", "access": "out", "type": "float", "count": 4, "init": ["zero"]},' \
; RUN:   '{"kind": "value", "fields": [["int", 2, ["values", 3, 7]]]},' \
; RUN:   '{"kind": "sampler", "normalized": true, "address": "repeat", "filter": "nearest"},' \
; RUN:   '{"kind": "image", "access": "in", "channels": "FLOAT", "order": "RGBA", "width": 2, "height": 1, "init": ["iota", 0, 1]}]}]}' >%t/index.json
; RUN: run-kernels %t %t && cat %t/k.txt %t/k.stdout | FileCheck %s

; CHECK: 40800000 40a00000 40c00000 40e00000
; CHECK: 7 is 4.5

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "k720v1"

%pair = type { i32, i32 }
%opencl.sampler_t = type opaque
%opencl.image2d_ro_t = type opaque

@format = private addrspace(2) constant [10 x i8] c"%d is %g\0A\00"

define spir_kernel void @k(<4 x float> addrspace(1)* %out, %pair* byval(%pair) %p, %opencl.sampler_t addrspace(2)* %s, %opencl.image2d_ro_t addrspace(1)* %i) {
  %texel = call <4 x float> @_Z11read_imagef14ocl_image2d_ro11ocl_samplerDv2_f(%opencl.image2d_ro_t addrspace(1)* %i, %opencl.sampler_t addrspace(2)* %s, <2 x float> <float 1.75, float 0.5>)
  store <4 x float> %texel, <4 x float> addrspace(1)* %out
  %second = getelementptr %pair, %pair* %p, i32 0, i32 1
  %n = load i32, i32* %second
  %x = extractelement <4 x float> %texel, i32 0
  %more = fadd float %x, 0.5
  %d = fpext float %more to double
  %printed = call i32 (i8 addrspace(2)*, ...) @printf(i8 addrspace(2)* getelementptr ([10 x i8], [10 x i8] addrspace(2)* @format, i32 0, i32 0), i32 %n, double %d)
  ret void
}

declare <4 x float> @_Z11read_imagef14ocl_image2d_ro11ocl_samplerDv2_f(%opencl.image2d_ro_t addrspace(1)*, %opencl.sampler_t addrspace(2)*, <2 x float>)
declare i32 @printf(i8 addrspace(2)*, ...)

!opencl.kernels = !{!0}
!0 = !{void (<4 x float> addrspace(1)*, %pair*, %opencl.sampler_t addrspace(2)*, %opencl.image2d_ro_t addrspace(1)*)* @k, !1, !2, !3, !4, !5}
!1 = !{!"arg_name_type", !"float4*", !"pair", !"sampler_t", !"image2d_t"}
!2 = !{!"arg_name", !"out", !"p", !"s", !"i"}
!3 = !{!"arg_type_qual", !"", !"", !"", !""}
!4 = !{!"kernel_index", i32 1}
!5 = !{!"kernel_sampler_usage", i32 1}
