// Loops whose stores change what later executions of the loop load, and where the loop ends.
kernel void copy_steps(global uchar *to, global const uchar *from) {
#pragma unroll
  for (int i = 0; i < 4; i++)
    for (int j = 0; j < 9; j++)
      to[(i + 1) * 9 + j] = from[i * 9 + j] * 2 + 1;
}

kernel void overwrite_limit(global int *to, global int *limit) {
  limit[20] = 0x40000002;
  for (int i = 0; i < limit[20]; i++)
    to[i] = 5;
}

// The second store reaches further than the first one, which starts at the same address.
kernel void store_at_two_strides(global int *to, global const int *from, int n) {
  for (int i = 0; i < n; i++) {
    const int x = from[n + 1 + i];
    to[i] = x;
    to[8 * i] = x * 3;
  }
}

// Each iteration loads what the last but one stored.
kernel void store_for_later(global int *to, global const int *from, int n) {
  for (int i = 2; i < n; i++)
    to[i] = to[i - 2] * 3 + from[i + n];
}
