// RUN: run-kernels %s %t --lines | FileCheck %s
//
// With four equal integers, the outer loop would have no iteration, and three
// sizes of 256 would exceed the buffers. So the generated ones are different.

// CHECK: several-sizes.cl: smooth (32 x 8 work-items in groups of 16 x 4) ran
// CHECK-NOT: only
// CHECK: {{^ *[1-9][0-9]%.*}} sum += in
kernel void smooth(global const float *in, global float *out, int width, int height, int depth, int radius) {
  int x = get_global_id(0), y = get_global_id(1);
  if (x >= width || y >= height)
    return;
  for (int z = radius; z < depth - radius; ++z) {
    float sum = 0;
    for (int k = -radius; k <= radius; ++k)
      sum += in[((z + k) * height + y) * width + x];
    out[(z * height + y) * width + x] = sum;
  }
}
