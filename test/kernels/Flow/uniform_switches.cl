// Switches in loops that test the same argument: with the same cases, others, and ones that overlap.
uint element_of(global const uint *from, int mode, int x, int y) {
  switch (mode) {
  case 0:
  case 2:
    return x <= y ? from[4 * x + y] : 0;
  case 1:
  case 3:
    return x >= y ? from[4 * x + y] : 1;
  }
  return 2;
}
kernel void uniform_switches(global uint *out, global const uint *from, int mode, int transposed) {
  const int id = get_global_id(0);
  uint a = 0, b = 1, c = 2;
  // The inner loops are copied together.
  for (int i = 0; i < 3; ++i)
    if (transposed)
      for (int k = 0; k < 4; ++k)
        a = a * 3 + element_of(from, mode, k, id);
    else
      for (int k = 0; k < 4; ++k)
        a = a * 5 + element_of(from, mode, id, k);
  for (int i = 0; i < 6; ++i) {
    switch (mode) {
    case 0:
    case 1:
      b += from[i];
      break;
    case 2:
      b ^= from[i + id];
    default:
      b *= 3;
    }
    switch (mode) { // Separates 0 from 1, and 3 from the default.
    case 0:
    case 3:
      c += b;
      break;
    case 1:
      if (from[i] == id)
        continue;
      c ^= b;
      break;
    default:
      c = c * 7 + 1;
    }
    c += i;
  }
  out[3 * id] = a;
  out[3 * id + 1] = b;
  out[3 * id + 2] = c;
}
