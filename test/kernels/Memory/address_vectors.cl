// Whether the generic address of a variable is null is only known when code is emitted. Until then,
// computations with it, also on vectors, are constant expressions.
global short Place;

static uchar mix_bytes(uchar a, uchar b) {
  uchar4 v = {b, 1, b, b}, w = {a, a | 5, a ^ b, 77};
  w.s3 = v[b & 3];
  v = v | w;
  v = as_uchar4(v == v.s1323) & v.s2311;
  return v.s3 - w.s0;
}

kernel void address_vectors(global int *out) {
  short *p = &Place;
  const int i = get_global_id(0);
  out[i] = mix_bytes(p == 0, 5) + (mix_bytes(5, p == 0) << 8) +
           (i & mix_bytes(p == 0, p == 0)) +
           i * (mix_bytes(1, p == 0) == 0 ? 3 : 65536);
}
