// RUN: kclc --64 --link --print=report %s | FileCheck %s

// The preamble stores its result in a single constant register.
kernel void scale(global float *out, float s) {
  const uint x = get_global_id(0);
  out[x] = (s * s + s + 4.0f / s) * x;
}
// CHECK: stc c[{{[0-9]+}}], r{{.*}}, 1;

// Indexes may be negative, so both buffers get a biased base address, below the buffer. The
// preamble stores both to constant registers, beginning with an even one.
kernel void flip(global const float *in, global float *out, int width, int x0) {
  const int x = get_global_id(0), y = get_global_id(1);
  out[y * width + x] = in[(y + 1) * width + x0 - x];
}
// CHECK: stc c[{{[0-9]+}}], r{{.*}}, 4;
// CHECK: shpe;
// CHECK: ldg.a.f32 r{{.*}}, g[c{{[0-9]+}}.x + r
// CHECK: stg.a.f32 g[c{{[0-9]+}}.z + r

// Only the preamble loads these weights: it computes
// their address itself, and stores only the result.
kernel void weigh(global float *out, constant float *weights, int n) {
  const uint x = get_global_id(0);
  out[x] = x * weights[n - 1];
}
// CHECK: (sy)shps
// CHECK: ldg.a.f32
// CHECK: stc c[{{[0-9]+}}], r{{.*}}, 1;
