// Executes a loop without its border tests if all lanes of the wave pass them.
// RUN: kclc %s --print=ir | FileCheck %s

// CHECK-LABEL: @tile(
// CHECK: %[[ALL:.*]] = {{.*}}call i1 @llvm.kgpu.subgroup.ball
// CHECK: br i1 %[[ALL]]
// CHECK: ret void
kernel void tile(global float *out, global const float *a, global const float *b, int width) {
  int x = get_global_id(0) * 2;
  float sums[2] = {0};
  for (int k = 0; k < 100; ++k)
    for (int i = 0; i < 2; ++i)
      if (x + i < width)
        sums[i] += a[k * width + x + i] * b[k];
  for (int i = 0; i < 2; ++i)
    if (x + i < width)
      out[x + i] = sums[i];
}

// Not copied: what the tests depend on changes in the loop.
// CHECK-LABEL: @window(
// CHECK-NOT: subgroup.ball
// CHECK: ret void
kernel void window(global float *out, global const float *a, int width) {
  int x = get_global_id(0);
  float sum = 0;
  for (int k = -100; k < 100; ++k)
    if (x + k >= 0 && x + k < width)
      sum += a[x + k];
  out[x] = sum;
}
