// Unrolls loops by 4 if their iterations wait, but not for each
// other. A separate loop executes the remaining iterations.
// RUN: kclc %s --print=ir | FileCheck %s
// RUN: kclc -g %s --print=ir | FileCheck %s

// Short loops over a row are unrolled by 4 again.
// CHECK-LABEL: @distances(
// CHECK-COUNT-21: @llvm.kgpu.rsq
// CHECK-NOT: @llvm.kgpu.rsq
kernel void distances(global float *out, global const float *in, int n) {
  float sum = 0;
  for (int i = 0; i < n; ++i)
    sum += native_rsqrt(in[i]);
  *out = sum;
}

// So are loops that end at a pointer.
// CHECK-LABEL: @pointers(
// CHECK-COUNT-21: @llvm.kgpu.rsq
// CHECK-NOT: @llvm.kgpu.rsq
kernel void pointers(global float *out, global const float *in, int n) {
  float sum = 0;
  for (global const float *end = in + n; in < end; ++in)
    sum += native_rsqrt(*in);
  *out = sum;
}

// So are longer loops if that merges loads of adjacent elements.
// CHECK-LABEL: @weights(
// CHECK-COUNT-20: @llvm.kgpu.floor
// CHECK-NOT: @llvm.kgpu.floor
kernel void weights(global float *out, global const float *in, int n) {
  float sum = 0;
  for (int i = 0; i < n; ++i)
    sum += exp(in[i]) * exp(in[i + n]) * exp(in[2 * i]) * exp(in[3 * i]);
  *out = sum;
}

// So are loops with a condition, which becomes a select.
// CHECK-LABEL: @conditional(
// CHECK-COUNT-4: @llvm.kgpu.rsq
// CHECK-NOT: @llvm.kgpu.rsq
kernel void conditional(global float *out, global const float *in) {
  float sum = 0;
  for (int i = 0; i < 256; ++i)
    if (in[i] > 1)
      sum += native_rsqrt(in[i + 256]) * in[i + 512];
  *out = sum;
}

// The next iteration loads the next element of two rows: after unrolling, one access loads four.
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

// Not unrolled: there are no adjacent loads to merge.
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

// Not unrolled: each iteration depends on the result of the previous one.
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
// CHECK: ret void
kernel void as_written(global uint *out, global const uint *in, int n) {
  uint sum = 0;
  __attribute__((opencl_unroll_hint(1)))
  for (int i = 0; i < n; ++i)
    sum += in[i];
  *out = sum;
}

// A small function isn't unrolled before inlining, since its caller may know the trip count.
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

// Stores that wait for no load are unrolled, too: the condition would take as long as they do.
// CHECK-LABEL: @masks(
// CHECK-COUNT-5: store i32
// CHECK-NOT: store i32
// CHECK: }
kernel void masks(global int *out, int n) {
  for (int i = 0; i < n; ++i) {
    int mask = i & n;
    out[2 * i] = mask;
  }
}

// A range that has one row at most needs no loop.
// CHECK-LABEL: @one_row(
// CHECK-COUNT-1: @llvm.kgpu.rsq
// CHECK-NOT: phi
// CHECK: ret void
kernel void one_row(global float *out, global const float *in, int rows) {
  int first = get_global_id(0);
  for (int y = first, end = min(rows, first + 1); y < end; ++y)
    out[y] = native_rsqrt(in[y]);
}

// Other ranges often have a single iteration, too: the
// first one is peeled, and the others are unrolled by 2.
// CHECK-LABEL: @piece(
// CHECK-COUNT-4: @llvm.kgpu.rsq
// CHECK-NOT: @llvm.kgpu.rsq
kernel void piece(global float *out, global const float *in, int rows, int size) {
  int first = get_global_id(0) * size;
  for (int y = first, end = min(rows, first + size); y < end; ++y)
    out[y] = native_rsqrt(in[y]);
}

// The distance between the pointers isn't known.
// CHECK-LABEL: @between_pointers(
// CHECK: @llvm.kgpu.rsq
kernel void between_pointers(global float *out, global const float *in,
                             global const float *row_end, global const float *end) {
  float sum = 0;
  for (global const float *last = row_end < end ? row_end : end; in < last; ++in)
    sum += native_rsqrt(*in);
  *out = sum;
}

// Not unrolled: each of many sibling loops takes a small part of the run time.
// CHECK-LABEL: @siblings(
// CHECK-COUNT-8: @llvm.kgpu.rsq
// CHECK-NOT: @llvm.kgpu.rsq
// CHECK: ret void
#define ROW(N)                                                                           \
  for (int i = 0; i < sizes.s##N; ++i)                                                   \
    out[y * sizes.s##N + i] = native_rsqrt(in[y * sizes.s##N + i]);
kernel void siblings(global float *out, global const float *in, int rows, int8 sizes) {
  for (int y = 0; y < rows; ++y) {
    ROW(0) ROW(1) ROW(2) ROW(3) ROW(4) ROW(5) ROW(6) ROW(7)
  }
}
