// Rounds that wait, but not for each other, run four at a time; the rest of them
// one by one.
// RUN: kclc %s --print=ir | FileCheck %s

// CHECK-LABEL: @distances(
// CHECK-COUNT-5: @llvm.kgpu.rsq
// CHECK-NOT: @llvm.kgpu.rsq
kernel void distances(global float *out, global const float *in, int n) {
  float sum = 0;
  for (int i = 0; i < n; ++i)
    sum += native_rsqrt(in[i]);
  *out = sum;
}

// Each round needs what the one before has found.
// CHECK-LABEL: @hash(
// CHECK-COUNT-1: load i32
// CHECK-NOT: load i32
kernel void hash(global uint *out, global const uint *in, int n) {
  uint sum = 0;
  for (int i = 0; i < n; ++i)
    sum = rotate((sum ^ in[i]) * 0x9e3779b1u, 7u) * 0x85ebca6bu;
  *out = sum;
}

// CHECK-LABEL: @as_written(
// CHECK-COUNT-1: load i32
// CHECK-NOT: load i32
kernel void as_written(global uint *out, global const uint *in, int n) {
  uint sum = 0;
  __attribute__((opencl_unroll_hint(1)))
  for (int i = 0; i < n; ++i)
    sum += in[i];
  *out = sum;
}
