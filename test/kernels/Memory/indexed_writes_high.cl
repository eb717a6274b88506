// More vectors than the registers at which writes with relative addressing can begin.
kernel void indexed_writes_high(global uint16 *p, int n) {
  uint16 a = p[0], b = p[1], c = p[2], d = p[3], e = p[4], f = p[5], g = p[6],
         h = p[7], l = p[8], m = p[9];
  for (int j = 0; j < n; ++j) {
    a[j & 15] += b[j * 3 & 15];
    b[j & 15] += c[j * 3 & 15];
    c[j & 15] += d[j * 3 & 15];
    d[j & 15] += e[j * 3 & 15];
    e[j & 15] += f[j * 3 & 15];
    f[j & 15] += g[j * 3 & 15];
    g[j & 15] += h[j * 3 & 15];
    h[j & 15] += l[j * 3 & 15];
    l[j & 15] += m[j * 3 & 15];
    m[j & 15] += a[j * 3 & 15];
  }
  p[0] = a, p[1] = b, p[2] = c, p[3] = d, p[4] = e;
  p[5] = f, p[6] = g, p[7] = h, p[8] = l, p[9] = m;
}
