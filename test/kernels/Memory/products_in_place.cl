// Results that are stored before the last use of the operands, which may be the same memory.
kernel void products_in_place(global int *sums, global int *differences, global const int *a, global const int *b,
                              int distance) {
  const int i = get_global_id(0) * 48;
  sums[i] = a[i] % 50 * 3 + b[i] % 70;
  differences[i] = a[i] % 50 * 5 - b[i] % 70;
  // A matrix product; the result can begin within an operand.
  global int *c = sums + i + distance;
  for (int j = 0; j < 4; j++)
    for (int k = 0; k < 4; k++) {
      int sum = 0;
      for (int l = 0; l < 4; l++)
        sum += a[i + 1 + j * 4 + l] * b[i + 1 + l * 4 + k];
      c[j * 4 + k] = sum % 100;
    }
}
