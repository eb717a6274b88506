// Loops whose results are computed in closed form, which needs integers of 33 bits and more; and a
// kernel that begins with a switch.
long choose(long x, int y) {
  switch (x) {
  case 0:
    return 1;
  case 1L << 33:
    return 2;
  case 5:
    return y;
  case -7:
    return 4;
  }
  return 77;
}

kernel void sums(global int *out, int start) {
  switch (start) {
  case 0:
    out[0] = 7;
    break;
  case 1:
    out[0] = 13;
    break;
  case 2:
    out[0] = 45;
  }
  const int id = get_global_id(0), size = get_global_size(0);
  int a = 0, b = 0;
  long c = 0;
  uchar d = 0;
  for (int k = start; k < id; ++k)
    a += k;
  for (int k = start; k < id; ++k)
    b += k * k;
  for (int k = 0; k < id; ++k)
    c += (long)k * k;
  for (int k = 0; k < id; ++k)
    d += k * (k + 3);
  out[1 + id] = a;
  out[1 + size + id] = b;
  out[1 + 2 * size + id] = (int)(c >> 3);
  out[1 + 3 * size + id] = d;
  out[1 + 4 * size + id] = choose(1L << id, id) + 10 * choose(id - 10, id) +
                           100 * choose(id, id);
}
