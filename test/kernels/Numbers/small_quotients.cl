// Quotients and remainders of bytes and of their products, which fit into 16 bits, and some
// quotients that are always 0.
kernel void small_quotients(global uint *o, global const uchar *a, global const uchar *b) {
  int i = get_global_id(0);
  uint y = b[i], s = 0;
  for (int j = 0; j < 4; ++j) {
    uint x = a[i + j];
    s += x * y / (y + 1) + (x + y) % (y + 3);
  }
  o[i] = s + (y & 7) / 28 + (y & 21) / 42 + (ushort)(y & 31) / (ushort)62;
}
