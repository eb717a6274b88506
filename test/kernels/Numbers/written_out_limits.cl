// Saturating sums in the forms in which programs
// write them, and two that are only similar.
#define LOWEST ((int)0x80000000)
#define HIGHEST 0x7fffffff

kernel void written_out_limits(global const int *in, global int *out, global short *small) {
  const uint i = get_global_id(0);
  const int x = in[i % 8], y = in[i / 8], sum = (uint)x + (uint)y, rest = (uint)x - (uint)y;
  global int *o = out + 6 * i;
  int t = x >= 0 && y >= 0 && sum < 0 ? HIGHEST : sum;
  o[0] = x < 0 && y < 0 && t >= 0 ? LOWEST : t;
  t = (((x | y) ^ LOWEST) & sum) > -1 ? sum : HIGHEST;
  o[1] = (x & y & (sum ^ LOWEST)) > -1 ? t : LOWEST;
  t = x >= 0 && y < 0 && rest < 0 ? HIGHEST : rest;
  o[2] = x < 0 && y >= 0 && t >= 0 ? LOWEST : t;
  t = ((x ^ LOWEST) & y & rest) > -1 ? rest : HIGHEST;
  o[3] = (((rest | y) ^ LOWEST) & x) > -1 ? t : LOWEST;
  // The limits in the wrong order, and only one of them.
  o[4] = ((x ^ sum) & (y ^ sum)) < 0 ? (sum >> 31) ^ HIGHEST : sum;
  o[5] = x >= 0 && y >= 0 && sum < 0 ? HIGHEST : sum;

  const short a = x >> 16, b = y >> 16;
  short s = a - b;
  if (((a ^ s) & (a ^ b)) < 0)
    s = a < 0 ? -32768 : 32767;
  small[i] = s;
}
