// Integers and floats are loaded and stored through
// pointers to other types, in each address space.
kernel void punned_numbers(global ulong *out, global const uint *in, constant ulong *from) {
  const int i = get_global_id(0);
  ulong own[4];
  for (int k = 0; k < 4; ++k)
    own[k] = from[i + k];
  ((uint *)own)[in[0] & 3] = in[i];

  local ulong near[8];
  near[i] = i;
  ((local ushort *)&near[i])[3] = in[i];

  float number = in[i];
  *(uint *)&number |= 0x80000000;

  out += i * 4;
  ulong sum = 0;
  for (int k = 0; k < 4; ++k)
    sum += own[k] * (k + 1);
  out[0] = sum;
  out[1] = near[i];
  out[2] = -number;
  ((global uint *)out)[5] = in[i + 1];
  out[3] = out[2] + out[1] * 2;
}
