// Selects by all comparisons, also of NaNs, between values,
// zero and all ones; and sums that are doubled or halved.
kernel void choices(global int *out, global const float *floats,
                    global const int *ints) {
  const int i = get_global_id(0), n = get_global_size(0);
  const float x = i % 7 == 3 ? NAN : floats[i], y = floats[i + n],
              z = floats[i + 2 * n];
  const int a = ints[i], b = ints[i + n];
  const short s = a, t = b;
  global float *f = (global float *)out;
  f[i] = x <= y ? y : z;
  f[i + n] = x >= y ? y : z;
  f[i + 2 * n] = !(x < y) ? y : z;
  f[i + 3 * n] = !(x > y) ? y : 0;
  f[i + 4 * n] = x < y ? 0 : z;
  f[i + 5 * n] = y < 0 ? -z : z;
  out[i + 6 * n] = a < b ? a : 0;
  out[i + 7 * n] = a == b + 1 ? 0 : b;
  out[i + 8 * n] = (uint)a > (uint)b ? -1 : a;
  out[i + 9 * n] = a <= b ? b : -1;
  out[i + 10 * n] = (short)(s < t ? t : 0) + (short)(s > t ? -1 : s);
  f[i + 11 * n] = (y + z) * 0.5f;
  f[i + 12 * n] = (y - z) * -2.0f;
  f[i + 13 * n] = clamp(y * z * 0.5f, 0.0f, 1.0f);
  f[i + 14 * n] = -0.5f * fma(y, z, y);
  f[i + 15 * n] = 2.0f * mad(y, z, -z);
}
