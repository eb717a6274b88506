// RUN: kclc --64 --link --print=report %s | FileCheck %s

// Takes a single constant register.
kernel void scale(global float *out, float s) {
  const uint x = get_global_id(0);
  out[x] = (s * s + s + 4.0f / s) * x;
}
// CHECK: stc c[{{[0-9]+}}], r{{.*}}, 1;

// Indexes may be negative: both buffers count from a place in front of them,
// which the preamble has left in constant registers, from an even one on.
kernel void flip(global const float *in, global float *out, int width, int x0) {
  const int x = get_global_id(0), y = get_global_id(1);
  out[y * width + x] = in[(y + 1) * width + x0 - x];
}
// CHECK: stc c[{{[0-9]+}}], r{{.*}}, 4;
// CHECK: shpe;
// CHECK: ldg.a.f32 r{{.*}}, g[c{{[0-9]+}}.x + r
// CHECK: stg.a.f32 g[c{{[0-9]+}}.z + r

// The preamble alone accesses these weights: it finds their place itself, and
// leaves nothing but the result.
kernel void weigh(global float *out, constant float *weights, int n) {
  const uint x = get_global_id(0);
  out[x] = x * weights[n - 1];
}
// CHECK: (sy)shps
// CHECK: ldg.a.f32
// CHECK: stc c[{{[0-9]+}}], r{{.*}}, 1;
