// Sixteen bytes that are loaded together, and extended to 32-bit integers.
kernel void widened_bytes(global int *to, global const uchar16 *from) {
  const int i = get_global_id(0);
  const uchar16 v = from[i], w = from[(i + 7) % 32];
  const int16 wide = convert_int16(v) * 3;
  vstore16(wide, i, to);
  to += 512 + 16 * i;
  to[0] = v.s0 + v.s1 * 2 + v.s2 * 3 + v.s3 * 4 + v.s4 + v.s5 + v.s6 + v.s7 + v.s8 + v.s9 + v.sa + v.sb + v.sc + v.sd + v.se + v.sf * 5;
  to[1] = w.s3 - w.s7;
  to[2] = w.sf;
  const char16 s = as_char16(from[(i + 3) % 32]);
  to[3] = s.s0 + s.s3 + s.s7 * s.sf;
}
