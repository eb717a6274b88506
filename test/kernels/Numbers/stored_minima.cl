// Of two denormal numbers, a minimum goes to memory as the right one or as zero.
kernel void minima(global const float *in, global float *out) {
  const float x = in[0];
  out[0] = fmin(x, -x);
  out[1] = fmax(-x, x);
}
