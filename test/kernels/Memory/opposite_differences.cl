// Indexes with the same offset in opposite
// directions: each keeps its sign, in each width.
int weighted(global const int *a, global const int *w, int x, int first) {
  int x0 = x / 4 * 4 + first, x1 = x0 + 4;
  return a[x1] * w[x - x0] + a[x0] * w[x1 - x];
}

int convolved(global const int *a, global const int *b, int i, int n) {
  int sum = 0;
  for (int j = 0; j < n; j++)
    sum += a[j - i + 1] * b[i - j - 2];
  return sum;
}

long beside_long(global const int *a, int v, int n) {
  int read = a[v - n];
  return (long)n - v + read * 100L;
}

int narrow(global const int *a, char c, short s, uchar b) {
  char up = c - s, down = s - c;
  return a[up] * 1000 + a[down] + a[(short)(s - b)] * 30 + a[(short)(b - s)] +
         a[(char)(c + 100)];
}

int without_sign(global const int *a, global const int *w, uint u, uint v) {
  return a[u - v + 40] * w[v - u + 41] + a[(int)(v - u)] * w[(int)(u - v)];
}

int wide(global const int *a, global const int *w, long l, long m) {
  return a[l - m + 3] * w[m - l + 3] + a[m - l] * w[(int)(l - m) - 1];
}

int towards_each_other(global const int *a, global const int *b, int n) {
  uint sum = 0;
  for (int up = 0, down = n - 1; up < n; up++, down--)
    sum = sum * 3 + a[up - down] * b[down - up] + a[down - n] * b[n - down];
  return sum;
}

kernel void opposite_differences(global int *out, global long *distances,
                                 global const int *a, global const int *b,
                                 global const int *numbers, int first, int n) {
  int x = get_global_id(0), v = numbers[x];
  global int *row = out + 8 * x;
  row[0] = weighted(a, b, x, first);
  row[1] = convolved(a, b, x, n);
  row[2] = narrow(a, v, n, x);
  row[3] = without_sign(a, b, v, n);
  row[4] = wide(a, b, v, n);
  row[5] = towards_each_other(a, b, n + x % 3);
  row[6] = a[(v - n) * 2 + 1] - b[(n - v) * 2 + 1];
  row[7] = a[v + 5 - n] * b[n - 5 - v];
  distances[x] = beside_long(a, v, n);
}
