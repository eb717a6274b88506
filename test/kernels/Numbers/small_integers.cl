// 8-bit and 16-bit arithmetic wraps at every step, and a product of 16 bits may need all 32.
kernel void small_integers(global uint *out, global const uchar *bytes,
                           global const short *shorts) {
  int i = get_global_id(0);
  uchar a = bytes[i], b = bytes[i + 64] | 1;
  char c = bytes[i + 128];
  short s = shorts[i];
  ushort u = shorts[i + 64];
  uint h = 0;
  for (uchar n = 250; n != 4; n++) {
    a += b * n;
    c = (char)(c * 3 - a);
    s = (short)((s << 1) ^ (c >> 2)) / (short)(b | 3);
    u = (ushort)(u * 5 + (ushort)s) >> (n & 3);
    b = (uchar)(a % b) | 1;
    h = h * 33 + (uchar)(a + c) + (ushort)(u - s) + (s < u) + (c < a) * 2;
  }
  uchar8 v = vload8(i, bytes) * (uchar)3 >> (uchar8)(0, 1, 2, 3, 4, 5, 6, 7);
  char8 w = rotate(as_char8(v), (char8)3) - as_char8(v).s76543210;
  out[i] = h + as_uint2(w).x * 3 + as_uint2(w / (char8)7).y;

  ushort width = shorts[i], height = shorts[i + 64] | 0xc000;
  uint product = width * height;
  out[i + 64] = (product >> 31) + 2 * (product > 3000000000u);
}
