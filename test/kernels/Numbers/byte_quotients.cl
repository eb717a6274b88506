// Divisions of all bytes by constants, which become 16-bit products.
#define DIVIDE(X, Y) r = r * 31 + X / Y + 7 * (X % Y)

kernel void byte_quotients(global uint *out) {
  const uchar u = get_global_id(0);
  const char s = u;
  uint r = 0;
  DIVIDE(u, (uchar)3);
  DIVIDE(u, (uchar)7);
  DIVIDE(u, (uchar)11);
  DIVIDE(u, (uchar)28);
  DIVIDE(u, (uchar)255);
  DIVIDE(s, (char)3);
  DIVIDE(s, (char)-7);
  DIVIDE(s, (char)100);
  DIVIDE(s, (char)-128);
  out[u] = r;
}
