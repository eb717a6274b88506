// A hash: four rounds over an array of words, with rotations.
// RUN: %program %s %t | FileCheck %s

// CHECK:      dst[0] = 29187
// CHECK-NEXT: dst[1] = 26732
// CHECK-NEXT: dst[63] = 62891
// CHECK-NEXT: dst[64] = 30447
// CHECK-NEXT: dst[127] = 18146

kernel __attribute__((reqd_work_group_size(64, 1, 1)))
void hash(global float *src, global float *dst, float scale) {
  int i = get_group_id(0) * 64 + get_local_id(0);
  uint state[4] = {0x9E3779B9, 0x85EBCA6B, 0xC2B2AE35, (uint)scale};
  for (int round = 0; round < 4; ++round)
    for (int n = 0; n < 4; ++n) {
      state[n] += (uint)src[(i + round) & 127] * 0x27D4EB2F;
      state[n] = rotate(state[n] ^ state[(n + 1) & 3], 7u + 3 * n);
    }
  dst[i] = (state[0] ^ state[1] ^ state[2] ^ state[3]) & 0xFFFF;
}
