// A loop too long to be replaced by all its iterations goes where that lets private
// arrays live in registers: only its counter chooses their elements.
// RUN: kclc --print ir %s | FileCheck %s
#define N 27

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

// One index is not known in any iteration.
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
