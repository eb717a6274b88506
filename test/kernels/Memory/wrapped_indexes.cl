// Indexes of a private array that are only valid because the sum of their terms wraps.
kernel void wrapped_indexes(global int *out, int p, int q) {
  const int i = get_global_id(0);
  int a[9] = {0};
  for (int n = 0; n < 3; ++n)
    a[3 * ((i + n) % 3)] = n + 1;
  a[2] = i;
  // 3 * 700000000 + 6 * 350000000 + 94967296 is 2^32.
  out[i] = a[(uint)(3 * p) + (uint)(6 * q) + 94967296u] + 10 * a[2];
}
