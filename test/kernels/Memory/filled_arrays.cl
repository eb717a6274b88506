// Private arrays that contain constants, a part of another array, or a vector.
__attribute__((annotate("for other tools"))) kernel void filled_arrays(global int *to, global const int *from) {
  const int i = get_global_id(0);
  to += 8 * i;
  const int j = from[i] & 7;

  int squares[8];
  for (int k = 0; k < 8; ++k)
    squares[k] = k * k - 5;
  to[0] = squares[j] + squares[7 - j] * 3;

  int part[8];
  for (int k = 0; k < 8; ++k)
    part[k] = from[i + k];
  to[1] = part[j] - part[j ^ 3];
  for (int k = 0; k < j; ++k)
    to[2] += part[k] * k;

  // The source is modified after the copy.
  int before[8];
  for (int k = 0; k < 8; ++k)
    before[k] = to[k];
  to[j] += 7;
  to[3] += before[j] * 2 + before[1];

  int4 v = (int4)(i, 2 * i, 3, from[i + 1]);
  ((int *)&v)[j & 3] += 100;
  to[4] = ((int *)&v)[i & 3] + v.y;

  short small[6] = {0};
  small[j % 6] = i;
  small[(j + 2) % 6] += 3;
  to[5] = small[i % 6] * 10 + small[2];

  // Modified later.
  __attribute__((annotate("as well"))) int twice[4] = {1, 2, 3, 4};
  to[6] = twice[j & 3];
  twice[1] = 9;
  to[7] = twice[i & 3];
}
