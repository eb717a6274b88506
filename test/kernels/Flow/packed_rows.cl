// Adjacent rows of different lengths, in three address
// spaces: each begins at the sum of all previous lengths.
kernel void packed_rows(global uint *out, global const uint *length, global const uint *data) {
  const uint i = get_global_id(0);
  local uint near[128];
  uint own[64];
  for (uint k = i; k < 128; k += 4)
    near[k] = data[k];
  for (uint k = 0; k < 64; k++)
    own[k] = data[k] + i;
  barrier(CLK_LOCAL_MEM_FENCE);
  uint at = i, sum = 0;
  local const uint *row = near + i;
  const uint *mine = own;
#pragma unroll
  for (uint k = 0; k < 32; k++) {
    const uint count = length[k];
    for (uint n = 0; n < count; n++)
      sum = sum * 3 + data[at + n] + row[n] * 5 + mine[n >> 1];
    at += count;
    row += count;
    mine += count >> 1;
  }
  out[i * 2] = sum;
  out[i * 2 + 1] = at + (uint)(row - near) + (uint)(mine - own);
}
