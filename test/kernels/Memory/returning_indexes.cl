// Indexes that overflow, or seem to, and refer to elements below their pointer.
kernel void returning_indexes(global int *out, global const int *from, uint low,
                              uint high, uint third) {
  const int i = get_global_id(0);
  // The middle of -10 and -4.
  int sum = from[(int)(low / 2 + high / 2)];
  // Three times a third of 2^32 - 7.
  sum += 100 * from[(int)((third & 0x7fffffff) * 3)];
  out[i] = sum;
  // The halves of adjacent IDs are equal or adjacent.
  const int now = get_local_id(0) >> 1,
            before = ((int)get_local_id(0) - 1) >> 1, start = i + (int)low;
  out[i + 8] = from[before + start] + 1000 * from[now + start];
  // An 8-bit sum reaches all elements, and continues with the first one.
  global const uchar *bytes = (global const uchar *)from;
  const char first = (i + 100) & 127;
  uint all = 0;
#pragma unroll 1
  for (char n = 0; n < 100; ++n)
    all = 3 * all + bytes[(char)(first + n)];
  out[i + 16] = all;
  // The element above the current one; the index of the row wraps.
  const int row = third, width = low >> 30;
  if (row > 0) {
    const int here = (uint)row * width + get_local_id(0);
    out[i + 24] = 100 * here + from[here - width];
  }
  // A sum that has wrapped, and is only a valid index together with another one.
  out[i + 24] += from[((int)(high / 2 + 2) ^ 3) + (int)(low / 2)];
}
