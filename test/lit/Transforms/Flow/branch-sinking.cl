// Computes the median only in lanes that need it. The loads wait together above the branch.
// RUN: kclc %s --print=ir | FileCheck %s

static float median(global const float *in) {
  float v[9];
  for (int i = 0; i < 9; ++i)
    v[i] = in[i];
  for (int i = 0; i < 8; ++i)
    for (int j = 0; j < 8 - i; ++j) {
      const float a = min(v[j], v[j + 1]), b = max(v[j], v[j + 1]);
      v[j] = a;
      v[j + 1] = b;
    }
  return v[4];
}

// CHECK-LABEL: @outliers(
// CHECK-COUNT-9: load float
// CHECK-NOT: @llvm.kgpu.max
// CHECK: %[[C:.*]] = freeze i1
// CHECK: br i1 %[[C]]
// CHECK: @llvm.kgpu.max
// CHECK: phi float
kernel void outliers(global float *out, global const float *in, float limit) {
  const int i = get_global_id(0);
  const float x = in[i], m = median(in + i);
  out[i] = x > limit ? m : x;
}

// Shares a branch that exists.
// CHECK-LABEL: @stored(
// CHECK-COUNT-8: load float
// CHECK-NOT: @llvm.kgpu.max
// CHECK: br i1
// CHECK: @llvm.kgpu.max
kernel void stored(global float *out, global const float *in, float limit) {
  const int i = get_global_id(0);
  const float m = median(in + i);
  if (in[i] > limit)
    out[i] = m;
}

// Not moved: other code fills the idle slots of the chain.
// CHECK-LABEL: @chains(
// CHECK-NOT: br
// CHECK: ret void
kernel void chains(global float *out, global const float *in, float limit) {
  const int i = get_global_id(0);
  float x = in[i], y = x, z = x;
  for (int j = 0; j < 10; ++j) {
    y = y * x + j;
    z = z * y + x;
  }
  out[i] = x > limit ? y : x;
  out[i + 64] = z;
}
