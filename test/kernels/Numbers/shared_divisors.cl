// All work-items divide by the same numbers, which are arguments or come from
// arguments. Some are at the ends of their range, and one is 0, where nobody
// divides.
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
  // The quotient of one is the dividend of the next.
  o[10] = u / small / (small + positive) % positive;
  o[11] = x;
  if (none)
    o[11] = x / none + u % none;
}
