// Build options that change the module.
// RUN: kclc --print=ir "-DCOPIES=(100 + 100)" %s | FileCheck %s --check-prefix=PLAIN
// RUN: kclc --print=ir -f2h-keep-denorm -kstr-g -kstr-pragma-unroll-threshold=10 -cl-no-signed-zeros -DCOPIES=200 %s | FileCheck %s

#pragma OPENCL EXTENSION cl_khr_fp16 : enable
kernel void convert(global half *to, global float *from) {
  *to = convert_half_rte(*from);
}
// PLAIN: fptrunc float
// PLAIN-NOT: DILocation
// CHECK: call nsz half @llvm.kgpu.f2hpd(float {{.*}}, i32 1){{.*}}!dbg

kernel void unroll(global int *p) {
#pragma unroll
  for (int i = 0; i < COPIES; ++i)
    p[i] = p[i + 1] * 3;
}
// PLAIN-LABEL: @unroll
// PLAIN-COUNT-200: store i32
// CHECK-LABEL: @unroll
// CHECK: br i1

kernel void add(global float *p) { *p = p[1] + 0.0f; }
// PLAIN-LABEL: @add
// PLAIN: fadd float
// CHECK-LABEL: @add
// CHECK-NOT: fadd
// CHECK: ret void
