// In kernels, texture samples read literals through alias instructions if an option requests it,
// but not in loops, which would repeat the alias in every iteration.
// RUN: kclc --chip d220v1 --link --print report --link-options ' -llvm -enable-kernel-aliases' %s | FileCheck %s

// CHECK: alias.tex
// CHECK: sam
// CHECK: end;
kernel void once(read_only image2d_t image, sampler_t s, global float4 *out) {
  int i = get_global_id(0);
  out[i] = read_imagef(image, s, (float2)(i * 0.25f, 0.3f));
}

// CHECK-NOT: alias.tex
// CHECK: sam
// CHECK-NOT: alias.tex
// CHECK: end;
kernel void often(read_only image2d_t image, sampler_t s, global float4 *out, int n) {
  int i = get_global_id(0);
  float4 sum = 0;
  for (int k = 0; k < n; ++k)
    sum += read_imagef(image, s, (float2)(i + k, 0.3f));
  out[i] = sum;
}
