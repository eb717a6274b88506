// Private arrays whose indexes are constant after unrolling,
// and some whose elements each get a single constant.
kernel void rings_and_tables(global uint *out, global const uint *in) {
  const uint i = get_global_id(0);
  uint w[16];
  for (uint k = 0; k < 16; ++k)
    w[k] = in[i + k];
  uint sum = 0;
  for (uint t = 0; t < 64; ++t) {
    w[t & 15] += (w[(t + 1) & 15] >> 3) + w[(t + 9) & 15];
    sum = sum * 5 + w[t & 15];
  }
  out[i * 4] = sum;

  uint squares[20];
  squares[0] = 0; squares[1] = 1; squares[2] = 4; squares[3] = 9; squares[4] = 16;
  squares[5] = 25; squares[6] = 36; squares[7] = 49; squares[8] = 64; squares[9] = 81;
  squares[10] = 100; squares[11] = 121; squares[12] = 144; squares[13] = 169; squares[14] = 196;
  squares[15] = 225; squares[16] = 256; squares[17] = 289; squares[18] = 324; squares[19] = 361;
  out[i * 4 + 1] = squares[in[i] % 20] + squares[in[i + 1] % 20];

  int2 ways[8];
  ways[0] = (int2)(1, 0); ways[1] = (int2)(0, 1); ways[2] = (int2)(-1, 0); ways[3] = (int2)(0, -1);
  ways[4] = (int2)(1, 1); ways[5] = (int2)(1, -1); ways[6] = (int2)(-1, 1); ways[7] = (int2)(-1, -1);
  const int2 a = ways[in[i] & 7], b = ways[(in[i] >> 3) & 7];
  out[i * 4 + 2] = a.x * 3 + a.y * 5 + b.x * 7 + b.y * 9;

  // Modified later, so it doesn't become a table.
  uint changed[16];
  for (uint k = 0; k < 16; ++k)
    changed[k] = k * 3;
  changed[in[i] & 15] = 5;
  out[i * 4 + 3] = changed[in[i + 1] & 15] + changed[in[i] & 15];
}
