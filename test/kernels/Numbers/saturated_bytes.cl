// Saturating sums and differences of all
// pairs of bytes, their minimum and maximum,
// half their sum, and absolute values.
#define ALL(T, OP) { uint sum = 0; for (int b = 0; b < 256; ++b) sum = sum * 31 + (uchar)(OP((T)a, (T)b)); *to++ = sum; }
#define ONE(T, OP) *to++ = (uchar)(OP((T)a));

kernel void saturated_bytes(global uint *to) {
  const int a = get_global_id(0);
  to += a * 16;
  ALL(char, add_sat) ALL(uchar, add_sat) ALL(char, sub_sat) ALL(uchar, sub_sat)
  ALL(char, min) ALL(uchar, min) ALL(char, max) ALL(uchar, max)
  ALL(char, hadd) ALL(uchar, hadd) ALL(char, rhadd) ALL(uchar, rhadd)
  ONE(char, abs) ONE(uchar, clz) ONE(char, ctz) ONE(uchar, popcount)
}
