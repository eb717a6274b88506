; Locations of kernel arguments: constant registers, in which half registers have twice the index.
; Images and samplers have resource slots instead, and no value.
; RUN: kclc-llc -stop-after=finalize-isel -verify-machineinstrs -print-state %s | FileCheck %s
; RUN: kclc-llc -mtriple=kgpu_64 -stop-after=finalize-isel -verify-machineinstrs -print-state %s | FileCheck %s --check-prefix=WIDE

; CHECK: # k(x): $xc80_0, 1 registers
; CHECK: # k(a): slot 3, 1 registers
; CHECK: # k(b): slot 0, 1 registers
; CHECK: # k(t): slot 1, 1 registers
; CHECK: # k(p): $xc81_0, 1 registers
; CHECK: # k(h): $xh164_0, 1 registers
; CHECK: # k(v): $xh166_0, 2 registers
; CHECK: # k(w): $xh170_0, 2 registers
; CHECK: COPY $xh166_0
; CHECK-NEXT: HISHRri $xh166_0, 8, 1
; CHECK-NEXT: COPY $xh167_0
; CHECK-NEXT: COPY $xh170_0

; WIDE: # k(p): $xc82_0, 2 registers
; WIDE: # k(h): $xh168_0, 1 registers

@__kstr_gShaderLang = weak constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
%opencl.image2d_ro_t = type opaque
%opencl.image2d_wo_t = type opaque
define spir_kernel void @k(i32 %x, %opencl.image2d_ro_t addrspace(1)* %a, %opencl.image2d_wo_t addrspace(1)* "kgpu.attr"="write_only" %b, i32 %t, i32 addrspace(1)* %p, half %h, <3 x i8> %v, <2 x i16> %w) "kgpu.attr"="kernel" {
  call void @llvm.opencl.kernel.argument.samplert.fake.use(i32 %t)
  %e = extractelement <3 x i8> %v, i32 2
  %z = zext i8 %e to i32
  %d = add i32 %x, %z
  store i32 %d, i32 addrspace(1)* %p
  ret void
}
declare void @llvm.opencl.kernel.argument.samplert.fake.use(i32)
!opencl_resource_usage = !{!0}
!0 = !{void (i32, %opencl.image2d_ro_t addrspace(1)*, %opencl.image2d_wo_t addrspace(1)*, i32, i32 addrspace(1)*, half, <3 x i8>, <2 x i16>)* @k, !1}
!1 = !{!"opencl_kernel_argument_slot", i32 -1, i32 3, i32 0, i32 1, i32 -1, i32 -1, i32 -1, i32 -1}
