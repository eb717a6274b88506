// Quotients and remainders of bytes and their products, which fit into 16 bits.
kernel void small_quotients(global uint *o, global const uchar *a, global const uchar *b) {
  int i = get_global_id(0);
  uint y = b[i], s = 0;
  for (int j = 0; j < 4; ++j) {
    uint x = a[i + j];
    s += x * y / (y + 1) + (x + y) % (y + 3);
  }
  o[i] = s;
}
