// A loop is fully unrolled despite its length if that promotes private arrays to registers: their
// indexes have to depend on its induction variable only.
// RUN: kclc --print ir %s | FileCheck %s
#define N 41

// CHECK-LABEL: @freed(
// CHECK-NOT: alloca
// CHECK-NOT: phi
// CHECK: ret
kernel void freed(global float *f, float w, float v) {
  float a[N], b[N];
  const uint n = get_global_id(0);
  for (uint i = 0; i < N; i++) {
    a[i] = f[i * 64 + n];
    b[i] = w * a[i] + v;
  }
  for (uint i = 1; i < N - 1; i++)
    a[i] = 0.5f * w * (b[i] - a[i] + b[i + 1] - a[i - 1]) +
           0.5f * v * (b[i] - b[i - 1] - a[i] + a[i + 1]) + a[i] * b[i];
  for (uint i = 0; i < N; i++)
    f[i * 64 + n] = a[i];
}

// One index isn't constant in any iteration.
// CHECK-LABEL: @chosen(
// CHECK: alloca
// CHECK: phi
// CHECK: ret
kernel void chosen(global float *f, float w, float v, int k) {
  float a[N], b[N];
  const uint n = get_global_id(0);
  for (uint i = 0; i < N; i++) {
    a[i] = f[i * 64 + n];
    b[i] = w * a[i] + v;
  }
  for (uint i = 1; i < N - 1; i++)
    a[i] = 0.5f * w * (b[i] - a[i] + b[i + 1] - a[i - 1]) +
           0.5f * v * (b[i] - b[i - 1] - a[i] + a[i + 1]) + a[i] * b[i];
  f[n] = a[k] + b[k];
}

// The induction variable determines the index through a branch, or through a table.
// CHECK-LABEL: @in_order(
// CHECK-NOT: alloca
// CHECK-NOT: phi
// CHECK: ret
constant int Order[16] = {0, 1, 4, 8, 5, 2, 3, 6, 9, 12, 13, 10, 7, 11, 14, 15};
kernel void in_order(global uint *f) {
  uint a[16], sum = 0;
  const uint n = get_global_id(0);
  for (uint i = 0; i < 16; i++)
    a[i] = f[i * 64 + n];
  for (uint i = 0; i < 64; i++) {
    uint place = 0;
    if (i < 16)
      place = Order[i];
    else if (i < 48)
      place = (3 * i + 5) % 16;
    sum = rotate(sum ^ a[place], 7u) + i;
  }
  f[n] = sum;
}
