// Of two denormal numbers, a minimum goes to memory, or to a function that
// looks at its bits, as the right one or as zero.
__attribute__((noinline)) uint getBits(float x) { return as_uint(x); }

kernel void minima(global const float *in, global float *out,
                   global uint *seen) {
  const float x = in[0];
  out[0] = fmin(x, -x);
  out[1] = fmax(-x, x);
  seen[0] = getBits(fmin(x, -x));
  seen[1] = getBits(fmax(-x, x));
}
