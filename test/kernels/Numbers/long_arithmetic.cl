// 64-bit division, products, shifts and comparisons with awkward values.
kernel void long_arithmetic(global long *out, global const long *x,
                            global const long *y) {
  int i = get_global_id(0), n = get_global_size(0);
  long a = i & 7 ? x[i] >> (i & 60) : (long)(1ul << 63),
       b = y[i] ? y[i] : 1ul << 40;
  if (b == -1)
    b = i * 1000003 + 2;
  ulong u = a, w = b;
  out[i] = a / b;
  out[n + i] = a % b * 3 - mul_hi(a, b);
  out[2 * n + i] = u / w + u % w;
  out[3 * n + i] = (a << (i & 63)) ^ (a >> (b & 63)) ^ (u >> (i & 63));
  out[4 * n + i] = (a < b) + 2 * (u < w) + 4 * (a == b) + (long)clz(a) * 8 +
                   (long)popcount(u) * 512;
  out[5 * n + i] = min(a, b) - max(u, w) + (a > 0 ? -a : a * a);
  out[6 * n + i] = (long)((float)(a >> 40) * 0.5f) + (int)a / ((int)b | 1);
}
