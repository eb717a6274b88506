// Sums in a buffer that the loop may also read through another pointer, for some work-items.
kernel void sums_in_buffers(global int *sums, global const int *in, int n) {
  const int i = get_global_id(0);
  // Each work-item has 32 elements of the same buffer, and sums in a different one.
  global int *p = sums + 32 * i;
  global const int *q = in + 32 * i;
  global int *s = p + i % 20;
  for (int j = 0; j < n; j++)
    *s += q[j + 4] * 3;
  for (int j = n; j > 0; j--)
    if (q[j] & 1)
      *s ^= q[2 * j] + j;
  // Reads half of the sum.
  for (int j = 0; j < 2 * n; j++)
    *s += ((global const ushort *)q)[j + 5];
  // The trip count and an index may change.
  for (int j = 0; j < (q[9] & 15); j++)
    *s += q[q[j] & 31];
  // Each sum may be the other one.
  for (int j = 0; j < n; j++) {
    *s += q[20] + j;
    p[20 + i % 3] += q[i % 20];
  }
  for (int j = 0; j < 3; j++)
    for (int k = 0; k < n; k++)
      p[i % 5 + 22] -= q[j * 7 + k];
}
