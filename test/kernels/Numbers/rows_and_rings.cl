// Indexes that are split into rows and columns and combined again, and
// steps around ring buffers: none of these may divide twice, and each must
// wrap as the division specifies, also for negative values and lengths.
kernel void rows_and_rings(global int *to, global const int *from, global const int *lengths) {
  const int i = get_global_id(0), x = from[i % 16], n = lengths[i / 16];
  const uint ux = x, un = n;
  int r = i * 24;
  // Any value.
  to[r++] = ((x % n) + n) % n;
  to[r++] = (x % n + 1) % n;
  to[r++] = ((x % 10) + 10) % 10;
  to[r++] = ((x % 8) + 8) % 8;
  to[r++] = (x % 10 + 9) % 10;
  to[r++] = (ux % un + 1) % un;
  to[r++] = (ux % un - 1 + un) % un;
  to[r++] = (ux % un + un) % un;
  to[r++] = (ux % 10 + 7) % 10;
  // An index within the range.
  const int column = i % n, row = i / n;
  to[r++] = (column + 1) % n;
  to[r++] = (column - 1 + n) % n;
  to[r++] = (column + n - 1) % n;
  to[r++] = row * n + column;
  to[r++] = (row + 1) * n + column - 3;
  to[r++] = (row - 1) * n + column;
  to[r++] = (row + x % 4) * n + column + x % 8;
  to[r++] = (x / n) * n + x % n;
  to[r++] = (x / 16 + 2) * 16 + (x % 16 + 1);
  to[r++] = (ux / un) * un + ux % un;
  // Lengths that double.
  int multiples = 0, rest = 0;
  for (int h = 1; h < 64; h *= 2) {
    multiples += x % (2 * h) == 0;
    rest += i % (2 * h) + (int)(ux % (uint)h) + x % h;
  }
  to[r++] = multiples;
  to[r++] = rest;
}
