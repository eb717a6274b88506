// Loops over a row of unknown length, which are unrolled twice.
kernel void rows_of_any_length(global uint *out, global uint *copy,
                               global const uint *in,
                               global const uchar *bytes) {
  int id = get_global_id(0), n = get_group_id(0) * 3;
  uint hash = 0, small = 0;
  for (int i = 0; i < n; i++)
    hash = hash * 3 + in[id * 5 + i];
  out[id * 5] = hash;
  for (uint i = n; i-- > 0;)
    hash = hash * 5 + in[id * 5 + i];
  out[id * 5 + 1] = hash;
  global const uchar *p = bytes + id * 3, *end = p + n;
  while (p != end)
    hash = hash * 7 + *p++;
  out[id * 5 + 2] = hash;
  for (size_t i = 0; i < n; i++) {
    if (bytes[id + i] > 200)
      continue;
    small += bytes[id + i];
  }
  out[id * 5 + 3] = small;
  short i = 1;
  for (; i <= n; i++)
    copy[id * 80 + i] = copy[id * 80 + i] * 3 + 1;
  out[id * 5 + 4] = i;
}
