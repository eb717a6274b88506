kernel void products(global int *out, global const int *in, int rounds) {
  const int i = get_global_id(0);
  int sum = 0;
  for (int r = 0; r < rounds; ++r) {
    int p[40];
    __attribute__((opencl_unroll_hint(40))) for (int k = 0; k < 40; ++k)
      p[k] = (in[i + k] ^ in[r + k]) * r;
    __attribute__((opencl_unroll_hint(40))) for (int k = 0; k < 40; ++k)
      sum += p[k];
  }
  out[i] = sum;
}
