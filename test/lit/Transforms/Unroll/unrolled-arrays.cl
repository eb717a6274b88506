// A private array is promoted to registers if unrolling makes its indexes constant.
// RUN: kclc %s --print=ir | FileCheck %s

// CHECK-LABEL: void @rows(
// CHECK-NOT: alloca
// CHECK: ret void
kernel void rows(global float *out, global const float *in, local float *tile, int n) {
  float sum[8];
  for (int j = 0; j < 8; ++j)
    sum[j] = 0;
  for (int k = 0; k < n; ++k) {
    barrier(CLK_LOCAL_MEM_FENCE);
    if (in[k] < n)
#pragma unroll
      for (int i = 0; i < 8; ++i)
#pragma unroll
        for (int j = 0; j < 8; ++j)
          sum[j] += in[k + i] * tile[i * 8 + j];
    barrier(CLK_LOCAL_MEM_FENCE);
  }
  for (int j = 0; j < 8; ++j)
    out[j * n] = sum[j];
}

// Functions of induction variables only are folded, including their branches.
// CHECK-LABEL: void @waves(
// CHECK-NOT: br i1
// CHECK: ret void
kernel void waves(global float *out, global const float *in) {
  for (int i = 0; i < 4; ++i) {
    float sum = 0;
    for (int j = 0; j < 4; ++j)
      sum += in[j] * cos(M_PI_F / 4 * (j + 0.5f) * i);
    out[i] = sum;
  }
}

// The first round through a ring buffer takes another path, so it is peeled. The loop for the other
// rounds only has its exit branch.
// CHECK-LABEL: void @schedule(
// CHECK-NOT: alloca
// CHECK: br i1
// CHECK-NOT: br i1
// CHECK: ret void
kernel void schedule(global uint *out, global const uint *in) {
  uint w[16], sum = 0;
  for (int t = 0; t < 512; ++t) {
    if (t < 16)
      w[t & 15] = in[t];
    else
      w[t & 15] += (w[(t + 1) & 15] >> 3) + w[(t + 9) & 15];
    sum = sum * 5 + w[t & 15];
  }
  *out = sum;
}
