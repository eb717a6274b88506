// Matrix products, with a block for each work-item. Since consecutive iterations of the inner loop load adjacent
// elements of a, it is unrolled, with a loop for the remaining iterations.
kernel void blocked_products(global int *out, global const int *a, global const int *b, int common) {
  const int row = get_global_id(1) * 4, column = get_global_id(0) * 2;
  int sums[4][2] = {{0}};
  for (int k = 0; k < common; ++k)
    for (int i = 0; i < 4; ++i)
      for (int j = 0; j < 2; ++j)
        sums[i][j] += a[(row + i) * 11 + k] * b[k * 8 + column + j];
  for (int i = 0; i < 4; ++i)
    for (int j = 0; j < 2; ++j)
      out[(row + i) * 8 + column + j] = sums[i][j];
}
