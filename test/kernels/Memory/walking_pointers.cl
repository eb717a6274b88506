// Loops that increment or decrement a pointer, by rows or up to an end, and indexes that are wide only by their type, or wrap.
kernel void walking_pointers(global int *out, global const int *in,
                             global const uchar *text, int n, uint far) {
  int i = get_global_id(0), sums[10] = {0};
  size_t g = get_global_id(0);
  global const int *row = in + i * n, *end = row + n, *p = row;
  while (p < end)
    sums[0] += *p++;
  for (p = end - 1; p >= row; --p)
    sums[1] = sums[1] * 3 + *p;
  p = in + i;
  for (int j = 0; j < n; ++j, p += n)
    sums[2] += *p * (j + 1);
  for (p = in + i; p < in + 16 * n; p += 16)
    sums[3] = sums[3] * 5 + *p;
  sums[4] = p - in;
  global const uchar *letter = text + i;
  while (*letter)
    sums[5] = sums[5] * 7 + *letter++;
  if (letter < text + (sums[5] & 63))
    sums[4] += 1000;
  global const int *q = in + (i & 3);
  for (int j = 0; j < 3; ++j, q += n)
    for (p = q; p != q + 6; p += 2)
      sums[6] += p[0] * (p[1] + j);
  for (int j = 0; j < n; ++j)
    sums[7] = sums[7] * 3 + in[j * 16 + g];
  for (long j = n; j > 0; --j)
    sums[8] = sums[8] * 3 + in[(long)(n - j) * n + i] +
              in[(size_t)(far + j) + g - 4294967280ul];
  for (int j = 0; j < n; ++j)
    sums[9] = sums[9] * 3 + in[(size_t)far + j + (long)i - far] +
              text[(long)(j - n) * -2 + g];
  for (int j = 0; j < 10; ++j)
    out[i * 10 + j] = sums[j];
}
