// Constant vectors with an index that is only known at run time, and element types of all sizes.
kernel void chosen_constants(global long *out, global const int *in) {
  const int i = get_global_id(0);
  const uint k = in[i];
  const char8 bytes = (char8)(-3, 1, 127, -128, 5, 99, 0, 7);
  const short4 shorts = (short4)(-300, 30000, 5, -1);
  const ushort2 pair = (ushort2)(65535, 12);
  const long4 longs = (long4)(-1, 1L << 40, 0x123456789abcdef0, 6);
  const float16 floats = (float16)(3, 1, 4, 1.5f, 5, 9, 2, 6, 5.5f, 3.5f, 5.25f, 8, 9.75f, 7, 9, 3.25f);
  out[i * 4] = bytes[k & 7] * 1000 + shorts[k >> 3 & 3];
  out[i * 4 + 1] = longs[k & 3] + pair[k >> 2 & 1];
  out[i * 4 + 2] = shuffle(floats, (uint2)(k & 15, k >> 4 & 15)).y * 4;

  // Through a pointer, and in a vector operation.
  int16 row = (int16)(5, 17, 2, 9, 11, 3, 8, 44, 21, 6, 90, 33, 12, 70, 1, 99);
  int16 sum = row * (int)k;
  out[i * 4 + 3] = ((int *)&row)[k & 15] + sum.s3 * 100;
}
