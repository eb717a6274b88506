// The branch depends on a few bits of the second element of a vector in memory.
kernel void low_bits(global int *out, global const ulong4 *in) {
  const int i = get_global_id(0);
  switch (in[i].y & 15) {
  case 5:
    out[i] = 100;
    break;
  default:
    out[i] = i;
  }
}
