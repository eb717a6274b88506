// Exponents that are -1 if a comparison holds, and 0 otherwise.
kernel void comparisons_as_exponents(global float *out, global const float *in) {
  const int id = get_global_id(0);
  const float x = in[id];
  for (int i = 0; i < 4; ++i) {
    out[id * 8 + i] = pow(x, (float)-(x > i));
    out[id * 8 + 4 + i] = pown(x, -(x > i)) + pow(x, (float)(x > i));
  }
}
