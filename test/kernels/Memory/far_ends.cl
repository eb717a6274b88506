// Loops over 3 GB of bytes, or half of that if pointers have 32 bits.
kernel void far_ends(global const char *from, global int *to, int step) {
  step *= (size_t)from >> 16 >> 16 ? 2 : 1;
  const size_t all = 2 * (size_t)step;
  int up = 0, down = 0, sum = 0;
  for (global const char *p = from; p < from + all; p += step)
    up += from[up];
  for (global const char *p = from + all; p > from; p -= step)
    down += from[down];
  // The sum of two int exceeds their range.
  global const char *end = from + step;
  end += step;
  for (global const char *p = from; p < end && sum < 3; ++p)
    sum += *p;
  to[0] = up;
  to[1] = down;
  to[2] = sum;
}
