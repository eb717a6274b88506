// 64-bit integers whose halves are computed separately: rotations and shifts by constant and variable amounts, single bits, tests for zero, products of ints.
kernel void separate_words(global ulong *out, global const ulong *in) {
  int i = get_global_id(0);
  ulong x = in[i], y = in[i + 128], n = i;
  ulong some = i % 4 == 0 ? 0 : i % 4 == 1 ? x << 32 : i % 4 == 2 ? x >> 32 : x;
  global ulong *o = out + 12 * i;
  o[0] = rotate(x, n);
  o[1] = rotate(x, 32ul) + rotate(y, 63ul) * 3 + rotate(x, 14ul) * 5;
  o[2] = (x >> 50 | x << 14) + (ulong)((long)y >> 40) * 3 + (y << 33) * 5 +
         (ulong)((long)x >> 32) * 7;
  o[3] = (x >> (n & 63) & 1) + ((y & 1ul << (n + 5 & 63)) ? 2 : 0) +
         (y >> (n * 3 & 63) & 1 ? 4 : 0);
  o[4] = (some == 0) + 2 * (some != 0 && i > 7) + (some ? some : 9) * 4;
  o[5] = (long)(int)x * (int)y;
  o[6] = (long)(int)x * -1000003 + (long)(int)y * 1000003;
  o[7] = (long)(int)x * (long)(y >> 3) + (long)(int)y * (uint)x;
  o[8] = (n & 63) ? x << (n & 63) | y >> (64 - (n & 63)) : x;
  o[9] = (n & 63) ? x >> (n & 63) | y << (64 - (n & 63)) : x;
  ulong2 both = rotate((ulong2)(x, y), (ulong2)(y, 64 - n));
  o[10] = both.x;
  o[11] = both.y;
}
