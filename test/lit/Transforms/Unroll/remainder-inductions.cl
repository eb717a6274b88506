// Computes the remainder of an induction variable from that of the iteration before.
// RUN: kclc --chip=0x44021400 --print=ir %s | FileCheck %s

// CHECK-LABEL: @wrapped(
// CHECK-COUNT-1: srem
// CHECK-NOT: srem
// CHECK: ret
kernel void wrapped(global float *out, global const float *in, global const float *weights, int n, int m) {
  int i = get_global_id(0);
  float sum = 0;
  for (int j = 0; j < n; ++j)
    sum += in[j] * weights[(i + j) % m];
  out[i] = sum;
}

// Not if some iterations skip the remainder: its dividend may overflow there.
// CHECK-LABEL: @skipped(
// CHECK: fcmp
// CHECK: srem
// CHECK: ret
kernel void skipped(global float *out, global const float *in, global const float *weights, int n, int m) {
  int i = get_global_id(0);
  float sum = 0;
  for (int j = 0; j < n; ++j)
    if (in[j] > 0)
      sum += in[j] * weights[(i + j) % m];
  out[i] = sum;
}
