// Masks of the lowest and of higher bits, with widths and positions that are constant, uniform or far too large.
kernel void masks(global const uint *in, global uint *out, uint shared) {
  const uint i = get_global_id(0), x = in[i];
  const uint results[] = {
      (1u << x) - 1,
      ((1u << x) - 1) << (x >> 8),
      ((1u << (x & 15)) - 1) << 9,
      ((1u << 5) - 1) << x,
      ((1u << shared) - 1) << x,
      ((1u << shared) - 1) << (shared + 1),
      (1u << ((x >> 27) + 1)) - 1,
      (in[i ^ 1] & ((1u << x) - 1)) + (1u << x),
      (in[i ^ 1] & ((1u << x) - 1)) + ((1u << x) - 1) / 3,
      ~0u >> x};
  for (uint n = 0; n < sizeof(results) / 4; ++n)
    out[n * get_global_size(0) + i] = results[n];
}
