// Values that only depend on arguments are computed once per dispatch, in the preamble. Their uses
// are in loops, in conditional blocks and in PHIs.
typedef struct {
  float scale;
  int limits[3];
  short shift;
} Setup;

kernel void first(global int *out, Setup s, int a, int b) {
  int i = get_global_id(0), product = a * b + s.limits[1] * a, sum = 0;
  for (int k = 0; k < s.limits[0]; ++k)
    sum += (i ^ k) * product;
  int way = i & 1 ? a * a * b : (b * b - a) * s.limits[2];
  if (i % 3 == 0)
    way += s.limits[a & 1] / (b | 1) + (int)(s.scale * b * a);
  out[i] = sum + way + (s.limits[2] >> s.shift);
}

kernel void second(global int *out, Setup s, int a, int b) {
  int i = get_global_id(0);
  if (i >= b * 12)
    return;
  long wide = (long)a * b * 1000003 * s.limits[2];
  out[i] += (int)(wide >> 7) + a * s.limits[0] * b + get_global_size(0) * b * i;
}

// The body and the preamble both use a part of the same result.
kernel void third(global int *out, global uchar *low, float scale) {
  int i = get_global_id(0);
  float root = sqrt(scale) * 3.0f + scale * scale;
  uchar part = (uchar)root;
  int rest = part * part / 7 % (part + 3);
  low[i] = part;
  out[i] = rest + i;
}
