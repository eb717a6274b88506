// Functions that no kernel calls are removed, even without optimisation: they need neither resource
// slots for images nor a stack.
// RUN: kclc --link -O0 --print=log %s
constant sampler_t nearest = CLK_FILTER_NEAREST;
float half_texel(read_only image2d_t from, float x) {
  return read_imagef(from, nearest, (int2)(x, 0)).x / 2;
}
float half_of(float x) { return x / 2; }
float quarter(float x) { return half_of(half_of(x)); }
float of_another_program(float x);
inline float eighth(float x) { return of_another_program(x) / 2; }
inline float sixteenth(float x) { return eighth(x) / 2; }
kernel void run(global float *p) { p[0] = 1; }
