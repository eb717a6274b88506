// Powers near the largest and smallest floats, and a hyperbolic
// sine near 2 ln 2: where most digits are lost. The results are
// units in the last place beyond those that OpenCL allows.
static int excess(float found, int right, int allowed) {
  return max((int)abs(as_int(found) - right) - allowed, 0);
}

kernel void digits(global int *out, global const int4 *in) {
  const int i = get_global_id(0);
  const float x = as_float(in[i].x), y = as_float(in[i].y);
  out[4 * i] = excess(pow(x, y), in[i].z, 16);
  out[4 * i + 1] = excess(powr(x, y), in[i].z, 16);
  out[4 * i + 2] = excess(pown(x, (int)y), in[i].w, 16);
  // 4 units from the exact result are at most 3 from the
  // nearest float. The shift prevents constant folding.
  const float angle = as_float(0x3fb2232f + (i >> 8));
  out[4 * i + 3] = excess(sinh(angle), 0x3ff17937, 3);
}
