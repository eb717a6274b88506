// Loops whose trip count depends on the outer loop, with and without private arrays.
kernel void loops_in_loops(global int *out, global const int *in) {
  const int id = get_global_id(0);
  global int *to = out + 64 * id;
  int a[12];
  for (int y = 0; y < 3; y++)
    for (int x = 0; x < 4; x++)
      a[4 * y + x] = in[id + 5 * y + x];
  // Some iterations don't enter the inner loop.
  for (int i = 0; i < 12; i++)
    for (int j = 0; j < 11 - i; j++)
      if (a[j] > a[j + 1]) {
        const int last = a[j];
        a[j] = a[j + 1];
        a[j + 1] = last;
      }
  for (int i = 0; i < 12; i++)
    *to++ = a[i];
  // Three nested loops, also with negative steps, and steps above 1.
  uint b[5][5];
  for (int i = 4; i >= 0; i--)
    for (int j = 0; j < 5; j++)
      b[i][j] = in[5 * i + j + id] + i * j;
  for (int i = 0; i < 5; i++)
    for (int j = i; j >= 0; j -= 2)
      for (int k = j + 1; k < i; k++)
        b[i][j] -= b[i][k] * b[k][j];
  for (uchar i = 0; i < 5; i++)
    for (uchar j = 0; j < i; j++)
      *to++ = b[i][j] ^ b[j][i];
  // The inner loop may exit early, or continue where the previous one has stopped.
  uint sum = 0;
  int next = 0;
  for (int i = 1; i < 7; i++) {
    for (int j = i; j < 9; j++) {
      if (in[j + id] > 90)
        break;
      sum = 3 * sum + in[i * j + id];
    }
    for (; next < i * i; next++)
      sum ^= in[next] << i;
    *to++ = sum;
  }
  // The initial value of the unsigned induction variable wraps if the loop isn't entered.
  for (uint i = 0; i < 4; i++)
    for (uint j = i - 1; j < 3; j++)
      sum += in[4 * i + j + id] * (j + 1);
  *to++ = sum;
  // Induction variables that are elements of vectors.
  int4 c = in[id];
  for (c.y = 0; c.y < 4; c.y++)
    for (c.x = c.y; c.x < 5; c.x += 2)
      sum = 5 * sum + in[c.y * 8 + c.x + id];
  *to++ = sum + c.x + 10 * c.y + 100 * c.z;
  short2 s;
  for (s = (short2)(1, 9); s.x < s.y; s += (short2)(2, -1))
    sum += in[s.x + 3 * s.y] * s.y;
  *to++ = sum + s.x * s.y;
}
