// Loops with expressions that only depend on the induction variable: increasing, decreasing, with
// larger steps, and of small types.
kernel void counter_expressions(global int *to, global const int *from) {
  const int id = get_global_id(0);
  int sums[6] = {0};
  for (int i = 0; i < 100; ++i)
    sums[0] += from[i] * ((i * 7) / 3 + ((i << 2) % 5) * i);
  for (int i = 0; i < 120; ++i)
    sums[1] += from[i % 5 + id];
  for (int i = 100; i > 0; i -= 3)
    sums[2] = sums[2] * 5 + from[i] * ((i * 7) % 11) - from[i + 1] * (i / 7 % 3);
  for (uint i = 3; i < 200; i += 5)
    for (int k = 0; k < 2; ++k)
      sums[3] ^= from[i % 128] << (i * i % 13 / (k + 1));
  for (char i = -100; i < 100; ++i)
    sums[4] += from[i + 100 & 127] * (i % 7 * 3 - i / 9 + (i ^ 5) % 11);
  for (int i = -60; i < 60; ++i)
    sums[5] = (sums[5] ^ from[i & 127]) * (i % 9 * (i / 5) + i % 4) + id;
  vstore4((int4)(sums[0], sums[1], sums[2], sums[3]), 2 * id, to);
  vstore4((int4)(sums[4], sums[5], 0, 0), 2 * id + 1, to);
}
