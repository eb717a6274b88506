// Loops that test arguments: conditions, switches and selections, with exits, inner loops and
// values that are used after the loop.
uint step_of(int mode, uint sum, uint x) {
  switch (mode) {
  case 0:
    return sum + x;
  case 1:
  case 4:
    return sum * 3 + x;
  case 2:
    return sum ^ x;
  case 7:
    return sum - x;
  default:
    return sum * x + 1;
  }
}
kernel void uniform_conditions(global uint *out, global const uint *from, int mode, int n) {
  const int id = get_global_id(0);
  uint a = 1, b = 0, c = 5, d = 0, e = 9;
  int last = -1, i;
  for (i = 0; i < n; ++i)
    a = step_of(mode, a, from[i + id]);
  for (i = 0; i < n; ++i) {
    if (mode > 1 && from[i] == 29)
      break;
    if (mode != 3)
      last = i;
    b += mode == 2 ? from[i] * from[id] : from[i];
  }
  for (int j = 0; j < 3; ++j)
    for (int k = 0; k < n; ++k) {
      if (n > 20)
        c += from[0];
      else if (mode < 2)
        c = c * 5 + from[j + k];
      if (mode == j)
        c ^= from[id];
    }
  while (d < 100) {
    if (mode & 1)
      d += from[d & 7] | 1;
    else
      d += id + 3;
    if (mode == 4)
      out[6 * id + 5] = d;
  }
  for (i = n; i > 0; --i) {
    if (from[i] % 3 == id) // Differs between lanes.
      continue;
    e = n > 6 ? e * 2 + i : e + i;
  }
  out[6 * id] = a;
  out[6 * id + 1] = b + last + 100 * i;
  out[6 * id + 2] = c;
  out[6 * id + 3] = d;
  out[6 * id + 4] = e;
}
