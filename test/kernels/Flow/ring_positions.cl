// Positions in ring buffers that wrap, in loops with an exit that also depends
// on the position.
kernel void ring_positions(global ulong *out, global const int *in) {
  const int i = get_global_id(0);
  ulong last = 0;
  for (uint k = 0; k < 20; ++k) {
    const uint at = (k + 250) & 255;
    if (in[k] == i && at >= 10)
      break;
    last = at;
  }
  out[i * 2] = last;
  for (uint k = 0; k < 30; ++k) {
    const uint at = (k + 65520) & 65535;
    if (!(in[k] != i || at <= 9))
      break;
    last = at;
  }
  out[i * 2 + 1] = last;
}
