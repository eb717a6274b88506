// Sums and quotients at both ends of the range that are finite, whereas half or twice an operand is
// out of range; and zeros, which keep their sign.
kernel void far_numbers(global float *out, global const float *in) {
  const int id = get_global_id(0);
  const float x = in[id];
  global float *o = out + 6 * id;
  o[0] = 2 / x;
  o[1] = x * 0.5f + 0x1.8p126f;
  o[2] = x * 2 - 0x1p-126f;
  float whole;
  o[3] = fract(0 * x, &whole);
  // Rounds up to the smallest number, and reaches the largest power.
  o[4] = ldexp(x * 0x1.fffffep-1f, -126 - ilogb(x));
  o[5] = ldexp(x, 127 - ilogb(x));
}
