// All work-items divide by the same values, which are
// arguments or computed from arguments. Some are at the limits
// of their range, and one is 0, by which no work-item divides.
kernel void shared_divisors(global int *out, global const int *in, uint small,
                            uint large, int positive, int negative, int least,
                            int none) {
  const int id = get_global_id(0), x = in[id];
  const uint u = x;
  global int *o = out + 12 * id;
  o[0] = u / small;
  o[1] = u % small;
  o[2] = u / large;
  o[3] = u % large;
  o[4] = x / positive;
  o[5] = x % positive;
  o[6] = x / negative;
  o[7] = x % negative;
  o[8] = x / least;
  o[9] = x % least;
  // Each quotient is the dividend of the next division.
  o[10] = u / small / (small + positive) % positive;
  o[11] = x;
  if (none)
    o[11] = x / none + u % none;
}
