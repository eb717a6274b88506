// Products of matrices, a block for each work-item. The loop over the common side reads on in the rows of a: several of
// its iterations run together, and the last ones alone.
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
