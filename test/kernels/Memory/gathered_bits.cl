// Sums in memory while elements of other types are gathered, which may be the sum itself.
kernel void gathered_bits(global float *sums, global const int *columns, global const int *bits,
                          global const uint *others) {
  const int i = get_global_id(0);
  global float *sum = sums + 8 * i;
  global const int *from = bits + 8 * i;
  for (int j = columns[i]; j < columns[i + 1]; j++)
    sum[1] += from[columns[j & 15] & 7] >> 24;
  // Unsigned, and from the middle of the buffer.
  for (uint j = 0; j < columns[i & 3]; j++)
    sum[2] += (others + 8 * i)[columns[j + 1] & 3] >> 25;
  // The index contains a size_t.
  for (int j = 0; j < columns[i]; j++)
    sum[3] += bits[(j & 1) * (get_global_size(0) / 8) + i * 8 + 2] >> 26;
}
