// A load that the source executes in all lanes isn't sunk into the branch that needs its value,
// so that the branch becomes a select, and the loop a single block.
// RUN: kclc --print=ir %s | FileCheck %s

// CHECK-LABEL: @selected(
// CHECK-NOT: br
// CHECK: ret void
kernel void selected(global float *out, global const float *in) {
  int i = get_global_id(0);
  float sum = 0;
  for (int j = 0; j < 32; j++) {
    float v = in[i + j], w = in[i + j + 64];
    if (v > 3)
      sum += w;
  }
  out[i] = sum;
}

// A branch that remains skips the load.
// CHECK-LABEL: @stored(
// CHECK: load i32
// CHECK: br i1
// CHECK: load i32
// CHECK: store
kernel void stored(global int *out, global const int *restrict in) {
  int i = get_global_id(0), w = in[i + 64];
  if (in[i] > 3)
    out[i] = w;
}
