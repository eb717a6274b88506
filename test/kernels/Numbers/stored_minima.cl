// If the minimum of two denormal numbers is stored, or passed
// to a function that uses its bits, it is exact or zero.
__attribute__((noinline)) uint getBits(float x) { return as_uint(x); }

kernel void minima(global const float *in, global float *out,
                   global uint *seen) {
  const float x = in[0];
  out[0] = fmin(x, -x);
  out[1] = fmax(-x, x);
  seen[0] = getBits(fmin(x, -x));
  seen[1] = getBits(fmax(-x, x));
}
