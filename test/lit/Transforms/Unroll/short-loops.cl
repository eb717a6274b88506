// Iterations that wait, but not for each other, run four at a time; the rest of them
// one by one.
// RUN: kclc %s --print=ir | FileCheck %s
// RUN: kclc -g %s --print=ir | FileCheck %s

// CHECK-LABEL: @distances(
// CHECK-COUNT-5: @llvm.kgpu.rsq
// CHECK-NOT: @llvm.kgpu.rsq
kernel void distances(global float *out, global const float *in, int n) {
  float sum = 0;
  for (int i = 0; i < n; ++i)
    sum += native_rsqrt(in[i]);
  *out = sum;
}

// So do those that a pointer ends.
// CHECK-LABEL: @pointers(
// CHECK-COUNT-5: @llvm.kgpu.rsq
// CHECK-NOT: @llvm.kgpu.rsq
kernel void pointers(global float *out, global const float *in, int n) {
  float sum = 0;
  for (global const float *end = in + n; in < end; ++in)
    sum += native_rsqrt(*in);
  *out = sum;
}

// Longer ones run two at a time.
// CHECK-LABEL: @weights(
// CHECK-COUNT-12: @llvm.kgpu.floor
// CHECK-NOT: @llvm.kgpu.floor
kernel void weights(global float *out, global const float *in, int n) {
  float sum = 0;
  for (int i = 0; i < n; ++i)
    sum += exp(in[i]) * exp(in[i + n]) * exp(in[2 * i]) * exp(in[3 * i]);
  *out = sum;
}

// So do those with a condition, if nothing is left over.
// CHECK-LABEL: @conditional(
// CHECK-COUNT-2: @llvm.kgpu.rsq
// CHECK-NOT: @llvm.kgpu.rsq
kernel void conditional(global float *out, global const float *in) {
  float sum = 0;
  for (int i = 0; i < 256; ++i)
    if (in[i] > 1)
      sum += native_rsqrt(in[i + 256]) * in[i + 512];
  *out = sum;
}

// The next iteration reads the next number of two rows: four of them in one access.
// CHECK-LABEL: @rows(
// CHECK-COUNT-20: @llvm.kgpu.rsq
// CHECK-NOT: @llvm.kgpu.rsq
kernel void rows(global float *out, global const float *in, int n) {
  float sums[2][2] = {{0}};
  for (int k = 0; k < n; ++k)
    for (int i = 0; i < 2; ++i)
      for (int j = 0; j < 2; ++j)
        sums[i][j] += native_rsqrt(in[i * n + k] + j);
  *out = sums[0][0] + sums[0][1] + sums[1][0] * sums[1][1];
}

// CHECK-LABEL: @vectors(
// CHECK-COUNT-20: @llvm.kgpu.rsq
// CHECK-NOT: @llvm.kgpu.rsq
kernel void vectors(global float4 *out, global const float *in, global const float4 *to, int n) {
  float4 a = 0, b = 0, c = 0, d = 0;
  for (int k = 0; k < n; ++k) {
    const float4 x = to[k * n] * native_rsqrt(in[k]);
    a = a * x + in[k];
    b = b * x + native_rsqrt(in[k + n]) * a;
    c = c * x + native_rsqrt(in[k + 2 * n]) * b;
    d = d * x + native_rsqrt(in[k + 3 * n]) * c;
  }
  *out = a + b + c + d;
}

// Where it reads elsewhere, copies would share nothing.
// CHECK-LABEL: @columns(
// CHECK-COUNT-4: @llvm.kgpu.rsq
// CHECK-NOT: @llvm.kgpu.rsq
kernel void columns(global float *out, global const float *in, int n) {
  float sums[2][2] = {{0}};
  for (int k = 0; k < n; ++k)
    for (int i = 0; i < 2; ++i)
      for (int j = 0; j < 2; ++j)
        sums[i][j] += native_rsqrt(in[k * n + i] + j);
  *out = sums[0][0] + sums[0][1] + sums[1][0] * sums[1][1];
}

// Each iteration needs what the one before has found.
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

// Elements of a vector say when the loop ends, in either direction.
// CHECK-LABEL: @vector_counter(
// CHECK-NOT: br
// CHECK-COUNT-13: load float
// CHECK-NOT: load float
// CHECK: ret void
kernel void vector_counter(global float4 *out, global const float *in) {
  float4 c = (float4)(0.0f, 1.0f, 2.0f, 3.0f);
  float4 s = 0;
  while (c.x < 8.0f) {
    s += c * in[(int)(c.y * 4.0f)];
    c += (float4)(1.0f, 0.5f, 0.25f, 2.0f);
  }
  c = (float4)(8.0f, 5.0f, 4.0f, 19.0f);
  do {
    s -= c * in[(int)(c.z * 8.0f) + 100];
    c -= (float4)(1.0f, 0.5f, 0.25f, 4.0f);
  } while (!(c.w <= 0.0f));
  *out = s;
}

// So they do where a loop in it counts in another element.
// CHECK-LABEL: @window(
// CHECK-NOT: br
// CHECK-COUNT-9: load float
// CHECK-NOT: load float
// CHECK: ret void
kernel void window(global float *out, global const float *in) {
  float s = 0;
  float2 c;
  for (c.y = 0; c.y < 3; c.y++)
    for (c.x = 0; c.x < 3; c.x++)
      s += in[(int)c.y * 80 + (int)c.x];
  *out = s;
}

// An outer loop sets one element back. Of the others nobody knows where they start,
// and so not when a loop ends that asks them.
// CHECK-LABEL: @restarted_counter(
// CHECK-COUNT-3: load float
// CHECK: fcmp olt
// CHECK-NOT: fcmp
// CHECK: ret void
kernel void restarted_counter(global float4 *out, global const float *in, int n) {
  float4 c = in[n], s = 0;
  for (int i = 0; i < n; ++i) {
    c.x = 0.0f;
    do {
      s += c * *in++;
      c += (float4)(1.0f, 0.5f, 0.25f, 2.0f);
    } while (c.x < 2.0f);
    do
      c += (float4)(1.0f, 0.5f, 0.25f, 2.0f);
    while (c.y < 9.0f);
  }
  *out = s + c;
}

// What a vector computes from all its elements is not computed again for the one that
// ends the loop.
// CHECK-LABEL: @mixed_elements(
// CHECK-COUNT-1: fmul
// CHECK-NOT: fmul
// CHECK: ret void
kernel void mixed_elements(global float4 *out, const global float4 *in) {
  float4 p = *in;
  while (p.x < 100.0f)
    p = p.yzwx * p;
  *out = p;
}

// The caller of a small function may know how many iterations its loop takes.
// CHECK-LABEL: @three_rounds(
// CHECK-NOT: br
// CHECK-COUNT-3: load i32
// CHECK-NOT: load i32
// CHECK: ret void
uint sum(global const uint *in, int n) {
  uint s = 0;
  for (int i = 0; i < n; ++i)
    s = s * 31 + in[i];
  return s;
}
kernel void three_rounds(global uint *out, global const uint *in) {
  *out = sum(in, 3);
}

// Those that hardly wait stay as they are.
// CHECK-LABEL: @masks(
// CHECK: store i32
// CHECK-NOT: store i32
// CHECK: }
kernel void masks(global int *out, int n) {
  for (int i = 0; i < n; ++i) {
    int mask = i & n;
    out[2 * i] = mask;
  }
}
