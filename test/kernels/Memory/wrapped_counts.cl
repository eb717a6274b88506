// Products that wrap to the index of the first element, though their factor and its increment are small.
kernel void many_items(global uint *out, global uint *elements) {
  uint x = get_global_id(0);
  if (x && x * 0x8000u < 8) {
    elements[0] = 5;
    elements[x * 0x8000u] += 1;
    out[0] = elements[0];
  }
}

kernel void long_loops(global uint *out, global uint *elements, uint n) {
  for (uint k = 0, x = 0; k < n; ++k, x += 0x10000)
    if (x && !(x & 0x10000)) {
      elements[1] = 6;
      elements[x * 0x8000u + 1] += 1;
      out[1] = elements[1];
    }
  for (uint x = 0; x < n * 30000; ++x)
    if (x && x * 0x8000u < 8) {
      elements[2] = 7;
      elements[x * 0x8000u + 2] += 1;
      out[2] = elements[2];
    }
}
