// Loops with 64-bit induction variables: most need only 32
// bits, for some that isn't known, and some exceed them.
kernel void long_counters(global int *out, global const int *in, ulong far,
                          long below, uint step, ulong limit) {
  const int i = get_global_id(0);
  int sum = 0;
  // The limit is beyond the end of any buffer.
  for (size_t k = i; k < far; ++k) {
    if (in[k] == 0)
      break;
    sum = sum * 3 + in[k];
  }
  out[i] = sum;
  // A single iteration, since the limit is negative.
  long k = 0;
  do
    sum += in[k + i] * 5;
  while (++k < below);
  out[i + 4] = sum;
  for (size_t n = get_global_id(0); n < limit >> 28; n += get_global_size(0))
    sum = sum * 7 + in[n];
  out[i + 8] = sum;
  // The last increment exceeds 32 bits.
  int turns = 0;
  for (ulong n = get_global_id(0); n < (uint)limit; n += step)
    ++turns;
  out[i + 12] = turns;
  // This loop continues beyond 32 bits.
  for (ulong n = get_global_id(0); n < far; n += step)
    ++turns;
  out[i + 16] = turns;
  for (long n = 4; n != below; n--)
    turns = turns * 3 + (int)n;
  out[i + 20] = turns;
}
