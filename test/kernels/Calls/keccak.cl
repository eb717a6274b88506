// Keccak-f[1600]: a function that isn't inlined updates a private array, through a generic pointer in OpenCL C 2.0.
constant ulong constants[24] = {
    0x0000000000000001, 0x0000000000008082, 0x800000000000808a, 0x8000000080008000, 0x000000000000808b, 0x0000000080000001,
    0x8000000080008081, 0x8000000000008009, 0x000000000000008a, 0x0000000000000088, 0x0000000080008009, 0x000000008000000a,
    0x000000008000808b, 0x800000000000008b, 0x8000000000008089, 0x8000000000008003, 0x8000000000008002, 0x8000000000000080,
    0x000000000000800a, 0x800000008000000a, 0x8000000080008081, 0x8000000000008080, 0x0000000080000001, 0x8000000080008008};
constant int rotations[24] = {1, 3, 6, 10, 15, 21, 28, 36, 45, 55, 2, 14, 27, 41, 56, 8, 25, 43, 62, 18, 39, 61, 20, 44};
constant int lanes[24] = {10, 7, 11, 17, 18, 3, 5, 16, 8, 21, 24, 4, 15, 23, 19, 13, 12, 2, 20, 14, 22, 9, 6, 1};

ulong rotate_left(ulong x, int n) { return x << n | x >> (64 - n); }

__attribute__((noinline)) void permute(ulong *state, ulong constant_of_round) {
  ulong row[5];
  for (int i = 0; i < 5; ++i)
    row[i] = state[i] ^ state[i + 5] ^ state[i + 10] ^ state[i + 15] ^ state[i + 20];
  for (int i = 0; i < 25; ++i)
    state[i] ^= row[(i + 4) % 5] ^ rotate_left(row[(i + 1) % 5], 1);
  ulong moved = state[1];
  for (int i = 0; i < 24; ++i) {
    const ulong next = state[lanes[i]];
    state[lanes[i]] = rotate_left(moved, rotations[i]);
    moved = next;
  }
  for (int j = 0; j < 25; j += 5) {
    for (int i = 0; i < 5; ++i)
      row[i] = state[j + i];
    for (int i = 0; i < 5; ++i)
      state[j + i] ^= ~row[(i + 1) % 5] & row[(i + 2) % 5];
  }
  state[0] ^= constant_of_round;
}

kernel void keccak(global ulong *out, global const ulong *in) {
  const int id = get_global_id(0);
  ulong state[25];
  for (int i = 0; i < 25; ++i)
    state[i] = in[id + i];
  for (int i = 0; i < 24; ++i)
    permute(state, constants[i]);
  for (int i = 0; i < 25; ++i)
    out[25 * id + i] = state[i];
}
