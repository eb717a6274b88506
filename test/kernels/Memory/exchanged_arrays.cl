// A pointer to one of two arrays, and to the other one: in the next iteration, they may be exchanged.
kernel void exchanged_arrays(global int *out, global const int *in, int n) {
  local int even[8], odd[8], start[4];
  const int i = get_local_id(0);
  even[i] = in[i];
  odd[i] = in[i + 4];
  start[i] = in[i + 8];
  local int *last = start;
  int sum = 0;
  for (int k = 0; k < n; ++k) {
    local int *used = in[k] & 1 ? odd : even, *other = in[k] & 1 ? even : odd;
    const int before = last[i];
    other[i] = k;
    sum = sum * 3 + before * 7 + last[i];
    last = used;
  }
  out[i] = sum;
  // Chosen by a branch.
  even[i + 4] = odd[i + 4] = i;
  last = start + i;
  for (int k = 0; k < n; ++k) {
    local int *used, *other;
    if (in[k] & 1) {
      used = odd + i;
      other = even + i + 4;
      out[8] = n;
    } else {
      used = even + i;
      other = odd + i + 4;
      out[9] = n;
    }
    const int before = *other;
    *last = k;
    sum = sum * 3 + before * 7 + *other;
    last = used + 4;
  }
  out[i + 4] = sum;
}
