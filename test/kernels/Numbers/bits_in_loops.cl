// Loops that test one bit after the other: their final
// values in each type, with other uses, and in another loop.
#define LOOPS(NAME, TYPE)                                                      \
  void NAME##_loops(global uint *out, TYPE first, uint n) {                    \
    uint r = n, s = 0;                                                         \
    TYPE x;                                                                    \
    for (x = first; x > 0; x >>= 1)                                            \
      r += x & 1, s += n;                                                      \
    out[0] = r;                                                                \
    out[1] = s;                                                                \
    for (r = 0, x = first; x > 5; x /= 2)                                      \
      if (x % 2)                                                               \
        r++;                                                                   \
    out[2] = r;                                                                \
    for (r = 0, x = first; x > 7; x >>= 1)                                     \
      r++;                                                                     \
    out[3] = r * 8 + x;                                                        \
    for (r = 9, x = first | 64; !(x & 1); x >>= 1)                             \
      r--;                                                                     \
    out[4] = r;                                                                \
    out[5] = x;                                                                \
    for (r = 0, x = first > 0 ? first : 0; x; x &= x - 1)                      \
      r = !r;                                                                  \
    out[6] = r;                                                                \
    for (r = 0, s = 0; r < sizeof(x) * 8 - 3; r++)                             \
      s += (first >> r) & 1;                                                   \
    out[7] = s;                                                                \
    for (s = 0; n; n--)                                                        \
      for (x = first > 0 ? first - n : 0; x > 0; x >>= 4)                      \
        s += n;                                                                \
    out[8] = s;                                                                \
    /* Other masks than those of loops over all bits. */                       \
    for (r = 0, x = first > 0 ? first : 0; x & 12; x >>= 1)                    \
      r++;                                                                     \
    for (s = 0; s < 16; s++)                                                   \
      r += (first >> (s & 3) & 1) << 8;                                        \
    out[9] = r;                                                                \
  }
LOOPS(uchar, uchar)
LOOPS(short, short)
LOOPS(int, int)
LOOPS(uint, uint)
LOOPS(long, long)
LOOPS(ulong, ulong)

kernel void bits_in_loops(global uint *out, global const ulong *in) {
  const int i = get_global_id(0);
  const ulong x = i < 3 ? i - 1ul : in[i] >> i;
  out += i * 60;
  uchar_loops(out, x, i & 3);
  short_loops(out + 10, x, i & 3);
  int_loops(out + 20, x, i & 3);
  uint_loops(out + 30, x, i & 3);
  long_loops(out + 40, x, i & 3);
  ulong_loops(out + 50, x, i & 3);
}
