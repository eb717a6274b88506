// The lower word of a sum that is longer: no term of it can be taken out of an
// index without a sign.
kernel void lower_word_index(global int *out, global const ulong *counts,
                             global const int *numbers) {
  const ulong next = (counts[0] >> 9) * 2 + 6;
  const uint i = (uint)next | 1;
  out[0] = numbers[i];
  out[1] = i * 3;
  out[2] = next >> 32;
}
