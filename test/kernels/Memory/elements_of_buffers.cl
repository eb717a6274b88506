// Stores of adjacent elements, which later loads through another pointer may read.
kernel void elements_of_buffers(global uchar *out, global const uchar *in, int distance) {
  const int i = 32 * (get_global_id(0) + 1);
  global int *to = (global int *)(out + i + 4 * distance);
  global const int *from = (global const int *)(in + i);
  for (int j = 0; j < 4; j++)
    to[j] = from[j] * 3;
  // Stores single bytes of the elements that it loads.
  global uchar *bytes = out + i + 13;
  global const ushort *shorts = (global const ushort *)(in + i + 10 + 2 * distance);
  for (int j = 0; j < 4; j++)
    bytes[j] = shorts[j] >> 3;
}
