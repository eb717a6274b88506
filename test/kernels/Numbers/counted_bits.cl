// Population counts by additions: the usual forms, in each type, and similar code. Sums
// that may overflow are unsigned.
#define M1 ((T)0x5555555555555555)
#define M2 ((T)0x3333333333333333)
#define M4 ((T)0x0f0f0f0f0f0f0f0f)
#define M8 ((T)0x00ff00ff00ff00ff)
#define M16 ((T)0x0000ffff0000ffff)
#define W ((int)sizeof(T) * 8)
#define PAIRS(N) x = (U)(x & M##N) + (U)((x >> N) & M##N);
#define BYTES                                                                  \
  x = (U)x - (U)((x >> 1) & M1);                                               \
  PAIRS(2) x = (x + (x >> 4)) & M4;

#define FORMS(NAME, TYPE)                                                      \
  int NAME##_masked(TYPE x) {                                                  \
    PAIRS(1) PAIRS(2) PAIRS(4) PAIRS(8)                                        \
    if (W == 64)                                                               \
      PAIRS(16)                                                                \
    return (x & ((T)1 << W / 2) - 1) + (x >> W / 2 & ((T)1 << W / 2) - 1);     \
  }                                                                            \
  int NAME##_product(TYPE x) {                                                 \
    BYTES return (T)((U)x * (U)0x0101010101010101) >> (W - 8);                 \
  }                                                                            \
  int NAME##_shifts(TYPE x) {                                                  \
    BYTES x += x >> 8;                                                         \
    x += x >> 16;                                                              \
    if (W == 64)                                                               \
      x += x >> W / 2;                                                         \
    return x & 0x7f;                                                           \
  }                                                                            \
  TYPE NAME##_downward(TYPE x) {                                               \
    BYTES if (W == 64) x += x >> W / 2;                                        \
    x += x >> 16;                                                              \
    x += x >> 8;                                                               \
    return x & 0xff;                                                           \
  }                                                                            \
  /* Not the sum of all bytes, and more of the sums than one byte. */          \
  TYPE NAME##_others(TYPE x) {                                                 \
    BYTES x += x >> 8;                                                         \
    x += x >> W / 2;                                                           \
    return W == 64 ? x & 0xff : x & 0x1ff;                                     \
  }

#define T ulong
#define U ulong
FORMS(ulong, ulong)
#undef T
#undef U
#define T long
#define U ulong
FORMS(long, long)
#undef T
#undef U
#define T uint
#define U uint
FORMS(uint, uint)
#undef T
#undef U
#define T int
#define U uint
FORMS(int, int)
#undef T
#undef U

#define ALL(TYPE, X)                                                           \
  *out++ = TYPE##_masked(X);                                                   \
  *out++ = TYPE##_product(X);                                                  \
  *out++ = TYPE##_shifts(X);                                                   \
  *out++ = TYPE##_downward(X);                                                 \
  *out++ = TYPE##_others(X);

kernel void counted_bits(global uint *out, global const ulong *in) {
  const int i = get_global_id(0);
  const ulong x = i == 0 ? 0 : i == 1 ? ~0ul : i == 2 ? 1ul << 63 : in[i];
  out += i * 20;
  ALL(ulong, x) ALL(long, x) ALL(uint, x) ALL(int, x)
}
