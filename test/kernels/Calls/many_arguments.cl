// Calls with more arguments than registers for them, of every width.
typedef struct {
  int a, b;
} pair;

__attribute__((noinline)) long mix(char a, uchar b, short c, ushort d, int e,
                                   uint f, long g, ulong h, int4 i, short3 j,
                                   pair k, uchar8 l, long2 m, int *n, int o,
                                   int p, int q, long r, int16 s, short t) {
  *n += a + t;
  return a + b * 2 + c * 3 + d * 4 + e * 5 + f * 6l + g * 7 + h * 8 + i.x +
         i.w * 9 + j.z * 10 + k.b * 11 + l.s7 * 12 + m.y * 13 + o * 14 +
         p * 15 + q * 16 + r * 17 + s.sf * 18 + s.s3 * 19 + t * 20;
}

kernel void many_arguments(global long *out, global const int *in) {
  int i = get_global_id(0), x = in[i], n = i;
  pair k = {x, i};
  long first = mix(x, x, x * 3, x, i, x, x * 1000000000l, i, (int4)(x, 1, 2, i),
                   (short3)(1, 2, x), k, (uchar8)(x), (long2)(i, x), &n, x, i,
                   3, x - i, (int16)(x + i), 9);
  out[i] =
      mix(n, 2, x, 4, 5, 6, first, 8, (int4)(n), (short3)(x), k, (uchar8)(i),
          (long2)(first, first >> 3), &n, 1, 2, 3, 4, (int16)(n), x) +
      n;
}
