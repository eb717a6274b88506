// Searches that keep the index of the best element, and load that element again: the loop carries its value in a
// PHI, unless a store may change the array.
kernel void best_places(global int *out, global int *a, global float *b, int n) {
  const int id = get_global_id(0);
  int most = id;
  for (int i = id; i < n; i += 16)
    if (a[i] > a[most])
      most = i;
  out[id] = most;

  // Two such indexes, of other types.
  short least = 3;
  uchar next = 0;
  for (short i = -1; i < n - 2; ++i) {
    if (b[i + 1 + id] < b[least])
      least = i + 1 + id;
    if (a[i + 1] <= a[next])
      next = i + 1;
  }
  out[16 + id] = least + next * 1000;

  // Elements that the loop modifies have to be loaded again.
  global int *own = a + n + id * 8;
  int high = 0;
  for (int i = 1; i < 8; ++i) {
    if (own[i] > own[high])
      high = i;
    own[high] -= 40;
  }
  out[32 + id] = high;

  // No iteration at all.
  int none = 1 << 28;
  for (int i = n; i < id; ++i)
    if (a[i] > a[none])
      none = i;
  out[48 + id] = none;
}
