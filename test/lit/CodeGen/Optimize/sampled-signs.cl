// RUN: kclc --link --chip=k810v1 --print=report %s | FileCheck %s

// The absolute value of a sampled component is folded into the addition.
// CHECK: isam
// CHECK-NOT: absneg
// CHECK: add.f {{.*}}(abs)
kernel void sampled(global float *out, read_only image2d_t image) {
  const int i = get_global_id(0);
  const float4 texel = read_imagef(image, (int2)(i, 0));
  out[i] = fabs(texel.x) + fabs(texel.y);
}
