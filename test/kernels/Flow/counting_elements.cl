// Loops whose induction variables are elements of vectors that are also modified in other ways.
kernel void counting_elements(global uint *out, global const uint *from,
                              int few) {
  const int id = get_global_id(0);
  uint sum = 0;
  int2 c;
  for (c.y = 0; c.y < 3; c.y++)
    for (c.x = 0; c.x < 3; c.x++)
      sum = sum * 3 + from[c.y * 8 + c.x + id];
  out[id] = sum + c.x + 16 * c.y;

  float4 f;
  f.w = id;
  for (f.y = 0.0f; f.y < 4.0f; f.y++) {
    if (f.y == few)
      continue;
    for (f.x = 2.0f; f.x >= 0.0f; f.x -= 0.5f) {
      f.w += f.y;
      if (f.w > 20.0f)
        break;
      sum = sum * 3 + from[(int)(f.y * 8.0f + f.x * 2.0f)];
    }
  }
  out[id + 4] = sum + (int)(f.x * 2.0f) + 16 * (int)f.y + 256 * (int)f.w;

  // One element is the increment of the others, or replaces them.
  float2 g;
  g.x = 1.0f;
  g.y = id;
  for (; g.x < 50.0f; g.xy += g.x)
    sum = sum * 3 + from[(int)g.y & 63];
  for (g.x = 0.0f; g.x < 6.0f; g = g.yx + 1.0f)
    sum = sum * 5 + from[(int)g.x & 63];
  out[id + 8] = sum + (int)g.x + 256 * (int)g.y;

  uchar4 b;
  b.z = id;
  for (b.x = 250; b.x != 3; b.x++, b.z += b.x)
    for (b.y = few; b.y > 0; b.y -= 1)
      sum = sum * 3 + from[(b.x + b.y + b.z) & 63];
  out[id + 12] = sum + b.x + 256 * b.y + 65536 * b.z;
}
