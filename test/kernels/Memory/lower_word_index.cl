// The lower word of a 64-bit sum is an unsigned
// index: none of the terms can be split off.
kernel void lower_word_index(global int *out, global const ulong *counts,
                             global const int *numbers) {
  const ulong next = (counts[0] >> 9) * 2 + 6;
  const uint i = (uint)next | 1;
  out[0] = numbers[i];
  out[1] = i * 3;
  out[2] = next >> 32;
}
