// Private arrays of vectors in which only some elements are initialised.
kernel void vector_tables(global float *out, global const uint *in) {
  const uint i = get_global_id(0);
  const uint k = in[i] % 24;

  float4 pairs[24];
  for (int n = 0; n < 24; ++n) {
    pairs[n].x = 0.5f * n;
    pairs[n].z = n * n;
  }
  out[i * 4] = pairs[k].x * 4 + pairs[23 - k].z;

  short4 last[20];
  for (int n = 0; n < 20; ++n)
    last[n].w = 7 * n - 50;
  out[i * 4 + 1] = last[k % 20].w;

  // Each iteration but the first uses a value of the previous one.
  int2 steps[6], sum = 0;
  for (uint n = 0; n < k; ++n) {
    int2 step = steps[0];
    step.x = 3;
    if (n + get_group_id(0))
      sum += step;
    step.y = 100;
    steps[0] = step;
    for (int m = 1; m < 6; ++m)
      steps[m] = (int2)(m, -m);
    sum.x += steps[(n + i) % 6].x;
  }
  out[i * 4 + 1] += sum.x + sum.y;

  // Some elements aren't constant, so it doesn't become a table.
  int2 mixed[18];
  for (int n = 0; n < 18; ++n) {
    mixed[n].x = n * 3;
    mixed[n].y = in[n];
  }
  out[i * 4 + 2] = mixed[k % 18].x + (mixed[(k + 1) % 18].y & 1023);

  // Vectors of three occupy the space of four.
  float3 points[16];
  for (int n = 0; n < 16; ++n)
    points[n] = (float3)(n, n * 2, n * 3);
  const float3 p = points[k & 15];
  out[i * 4 + 3] = p.x + p.y * 16 + p.z * 256;
}
