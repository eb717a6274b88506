// Pointers into the middle of buffers, and accesses below them.
kernel void in_front_of_pointers(global const int *from, global int *to,
                                 int back, int width) {
  const int i = get_global_id(0);
  to[-1 - i] = from[back - i] + 1000 * from[-1];
  to[back - 6 + i] = from[(back - i) % 3];
  to[i] = from[(i - 2) * width];
  global const long *pairs = (global const long *)from;
  global const uchar8 *bytes = (global const uchar8 *)from;
  to[i + 4] = (pairs[back + (i & 1)] >> 32) + bytes[back + (i & 1)].s0 * 1000;
  // The offset is a uniform 64-bit integer.
  global const int *next = (global const int *)((uintptr_t)(from + i) + 8);
  to[i] += 1000 * next[2 - (width & 3)];
  // The increment of two unrolled iterations is small; the factor of the product isn't.
  int sum = 0;
#pragma unroll 2
  for (uint n = 1305607972u; n != 1305607980u; n += 2147483649u)
    if (to[i] != (int)n)
      sum = sum * 3 + from[5 - (int)((n - 1305607972u) * 2147483649u)];
  to[i] += sum;
  // Two increments together are negative.
  bool skip = width > 0;
#pragma unroll 1
  for (uint n = 8; n != 0; n += 2147483647u) {
    if (!skip)
      to[i] += from[(int)n - 4];
    skip = !skip;
  }
  // Bitwise operations on the low bits of a negative short.
  const short place = from[i - 8] - 108;
  to[i] += from[place ^ 1] + 1000 * from[place | 1];
  // The minimum has no absolute value.
  const int least = (uint)back << 30;
  to[i] += from[(int)abs(least) % 10];
  to[i] += from[126 + (char)((from[i] >> 6 & 1) * 127 + 1)];
  // Eight large increments wrap to an index of -8.
  uint around = 0;
#pragma unroll 1
  for (int n = 0; n < 7 - width; ++n, around += 536870911u)
    if (n % 8 == 0)
      to[i] += from[(int)around];
}
