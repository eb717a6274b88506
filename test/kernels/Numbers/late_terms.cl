// Sums, products and addresses with operands that are available late, and all bits in use.
kernel void late_terms(global int *out, global const int *in,
                       global const float *floats, int row) {
  local int cells[96];
  const int id = get_global_id(0), item = get_local_id(0);
  const int x = in[id], y = in[id + 1];
  cells[item] = x;
  cells[item + 32] = y;
  cells[item + 64] = x ^ y;
  barrier(CLK_LOCAL_MEM_FENCE);
  // The index relative to the middle may be negative.
  local const int *middle = cells + 32;
  global int *result = out + 8 * id;
  result[0] = middle[(x >> 27) - (row & 7)];
  result[1] = middle[(y & 63) ^ row] * 1000 + y;
  result[2] = (x ^ row) * 65535 + id;
  result[3] = (((uint)x >> 10) << 3) + y;
  result[4] = (((x >> 8 & 0xffffff) + y) << 6) + row;
  result[5] = as_int(floats[id] + floats[id + 1] + floats[id + 2]);
  result[6] = as_int(floats[id] - (floats[id + 1] - floats[id + 2]));
  result[7] = (item + y) * 12;
}
