// Loads that some work-items skip, at both ends of the buffers.
kernel void skipped_loads(global int *out, global const int *in,
                          global const short *kinds, int n) {
  const int i = get_global_id(0);
  int near = 0, pairs = 0, kind = 0, later = 0;
  for (int k = i - 2; k <= i + 2; ++k)
    if (k >= 0 && k < n)
      near += in[k] * (k - i + 3);
  const int own = in[i];
  for (int k = 0; k < n; ++k) {
    if (k == i)
      continue;
    if (in[k] < own)
      ++pairs;
    if (k + i < n && kinds[k + i] == 2)
      pairs += 100;
  }
  for (int k = 0; k < n; ++k)
    switch (in[k] & 7) {
    case 1:
    case 4:
      kind += 10;
    case 2:
      ++kind;
      break;
    case 3:
      kind += i > k ? in[i - k] : 0;
    }
  // Without an iteration that loads, no address of the buffer is valid.
  for (int k = n; k < n + i; ++k)
    if (k < n)
      later += kinds[k];
  out[4 * i] = near;
  out[4 * i + 1] = pairs;
  out[4 * i + 2] = kind;
  out[4 * i + 3] = later;
}
