// Indexes that start far below an array, and need more than 24 bits.
kernel void moved_starts(global int *out, int first) {
  local int a[16];
  const int i = get_local_id(0);
  a[i] = 3 * i;
  a[i + 8] = 5 * i;
  barrier(CLK_LOCAL_MEM_FENCE);
  const local int *start = a - first;
  int sum = 0;
  for (int n = first + i; n < first + 16; n += 3)
    sum = 7 * sum + start[n];
  out[i] = sum + start[first + 15 - i];
}
