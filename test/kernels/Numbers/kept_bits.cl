// An integer that is merged with a minimum of floats keeps its bits.
kernel void kept_bits(global int *out, global const int *in,
                      global const float *f) {
  const int i = get_global_id(0);
  float r;
  if (in[i] & 1) {
    r = as_float(in[in[i]]);
  } else {
    r = fmin(f[i], f[i + 1]);
    out[16 + i] = in[i] + 7;
  }
  out[i] = as_int(r);
}
