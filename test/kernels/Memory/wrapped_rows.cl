// With n = 5, the index of the row wraps to 0, and n is part of the column's index, too.
kernel void wrapped_rows(global int *out, int n) {
  const int i = get_global_id(0);
  int a[8][8];
  a[0][5] = i;
  a[1][3] = 2 * i;
  a[3u * (uint)(n * 140000000) + 2194967296u][n] = 77;
  out[i] = a[0][5] + a[1][3] * 1000;
}
