// Decreasing indexes: the variable part is below the
// buffer, and only the constant makes the sum valid.
kernel void counting_down(global int *out, global const int *in,
                          global float4 *rows, global long *sums, int n) {
  int i = get_global_id(0), half_way = i / 2;
  out[63 - i] = in[100 - i] + in[n - i + 30] + in[i + 9];
  rows[70 - i] = (float4)(i, n, -half_way, 1);
  sums[66 - half_way] = (long)in[120 - half_way] << 20;
  for (int k = n; k > n - 5; --k)
    out[63 - i] -= in[k - n + 5] * in[110 - k];
}
