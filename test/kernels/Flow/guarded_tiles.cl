// Loops with border tests, which only some work-items of a wave pass in some waves: for a tile, in
// nested conditions, and with a condition that would overflow if another one didn't hold.
kernel void guarded_tiles(global uint *out, global const uint *a, int width, int n) {
  const int id = get_global_id(0), x = id * 4;
  uint s[4] = {0}, t = 1, u = 7;
  for (int k = 0; k < n; ++k)
    for (int i = 0; i < 4; ++i)
      if (x + i < width)
        s[i] = s[i] * 3 + a[k * 16 + ((x + i) & 15)];
  for (int k = 0; k < n; ++k) {
    if (id > 20) {
      t += a[k];
      if (width / (id - 20) < 9)
        t = t * 5 + k;
    }
    if (id & 1)
      u ^= a[k + 16];
    else
      u += a[k + 17];
    if (u == 12345)
      break;
    if (!(id & 2))
      u = u * 7 + t;
  }
  uint sum = 0;
  for (int i = 0; i < 4; ++i)
    sum = sum * 31 + s[i];
  out[id * 3] = sum;
  out[id * 3 + 1] = t;
  out[id * 3 + 2] = u;
}
