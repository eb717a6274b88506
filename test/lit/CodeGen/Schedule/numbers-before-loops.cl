// RUN: kclc --link --chip=0x44021400 -O2 --print=report %s | FileCheck %s

// The constant that the loop stores is moved to a register once, before the loop.
kernel void fill(global uint *text, global const uint *from) {
  for (int i = 0; from[i]; ++i)
    text[from[i]] = 0x12345;
}
// CHECK-DAG: mov.{{.*}}, 74565;
// CHECK-DAG: ldg
// CHECK-DAG: ldg
// CHECK-NOT: 74565;
// CHECK: br {{.*}}, #-

// So is a coordinate that all fetches of an image share.
kernel void sum(global float *out, read_only image2d_t image, int n) {
  const sampler_t s = CLK_ADDRESS_CLAMP | CLK_FILTER_NEAREST;
  const int y = get_global_id(0);
  float total = 0;
  for (int x = 0; x < n; ++x)
    total += read_imagef(image, s, (int2)(x * x, y)).x -
             read_imagef(image, s, (int2)(x * x * x, y)).x;
  out[y] = total;
}
// CHECK: end;
// CHECK: mov.f32f32 {{.*}}, [[Y:r[0-9.a-z]+]];
// CHECK: mull.u
// CHECK-NOT: mov.f32f32 {{.*}}, [[Y]];
// CHECK: isam
// CHECK: isam
// CHECK-NOT: mov.f32f32 {{.*}}, [[Y]];
// CHECK: br {{.*}}, #-
