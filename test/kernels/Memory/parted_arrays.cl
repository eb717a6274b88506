// Private arrays in which each member, or every fourth element, is used separately.
struct P {
  int x, y;
  short n, m;
};

kernel void parted_arrays(global int *to, global const int *from) {
  const int i = get_global_id(0);
  to += 10 * i;

  // One member with an index that is only known at run time.
  struct P a[8];
  for (int k = 0; k < 8; ++k) {
    a[k].x = from[i + k];
    a[k].y = from[i + k + 8] * 2;
    a[k].n = k * i;
  }
  const int j = from[i] & 7;
  to[0] = a[j].x + a[3].y + a[5].n;
  to[1] = a[7 - j].x - a[j ^ 5].x;

  // Initialised with zeros, and modified with a variable index.
  struct P b[8] = {{0}};
  for (int k = 0; k < 4; ++k) {
    b[from[i + k] & 7].x += from[i + k];
    b[k].y += k;
  }
  to[2] = b[j].x * 10 + b[2].y;

  // Every fourth element.
  int c[32];
  for (int k = 0; k < 8; ++k)
    c[4 * k + 1] = from[i + k];
  to[3] = c[4 * j + 1] + c[4 * (7 - j) + 1];

  // 8-bit indexes that wrap, and a sum of two indexes.
  int d[64];
  for (int k = 0; k < 16; ++k)
    d[4 * k] = from[k + i];
  const uchar wraps = (uchar)(from[i] * 8 + 220);
  to[4] = d[wraps / 16 * 4] + d[(uchar)(wraps + 100) % 16 * 4];
  to[5] = d[4 * (j + (from[i + 1] & 7))];

  // The sum wraps, and is 48, 24 or 0.
  uint f[72];
  for (int k = 0; k < 3; ++k)
    f[24 * k] = from[i + k];
  const uint far = ~(uint)(j % 3 << 5) >> 5;
  to[5] += f[far * 24 + 1073741896u];

  // Members with the same index, a member that is accessed in two sizes, and an adjacent one.
  struct P e[6];
  for (int k = 0; k < 6; ++k)
    e[k] = (struct P){from[i + k], k, k * 3, -k};
  e[j % 6].m = 77;
  to[6] = e[2].m + e[j % 6].x * e[j % 6].n;
  to[7] = ((int *)&e[j % 5])[3] + ((int *)e)[2];

  // Only some elements in the middle, and members that each are a copy.
  int g[40], h = from[i + 1] & 3;
  g[17] = 3 * i;
  g[18] = from[i];
  g[19] = -i;
  g[20] = from[i + 2] * 2;
  to[8] = g[17 + h] - g[20 - h];
  struct P q[5];
  for (int k = 0; k < 5; ++k) {
    q[k].x = from[i + k];
    q[k].y = from[i + 20 + k];
  }
  to[9] = q[j % 5].x * 3 + q[4 - j % 5].y;
}
