// Indexes that wrap in 8 or 16 bits: none of the terms can be split off.
kernel void narrow_indexes(global int *out, global const int *numbers, int x, int y, uint u) {
  global const int *middle = numbers + 40000;
  int t = x + 5, s = y + 5;
  uint v = u + 4;
  out[0] = middle[(char)t];
  out[1] = middle[(short)s];
  out[2] = middle[(uchar)v];
  out[3] = middle[(ushort)(v * 257 + 9)];
  out[4] = middle[(char)(x + 5)];
  out[5] = middle[(char)(-4 - x)] + middle[(char)(x + 6)];
  out[6] = middle[(uchar)((uchar)(u + 9) - 30)];
  out[7] = middle[(uchar)((u & 63) - ((x & 31) + 35))];
  out[8] = middle[(char)((x ^ 3) + 6)];
  out[9] = middle[(short)(char)(x + 9) * 2 + 1];
  out[10] = t + s + v;
  char c = x;
  c += 20;
  out[11] = middle[c - 1];
}
