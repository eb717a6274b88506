// Variables and arguments fill all 32 KB of local memory.
kernel void full_local_arguments(global uint *out, local uint *large, int size,
                                 local char *last) {
  local uint own[100];
  const int i = get_local_id(0), items = get_local_size(0);
  for (int k = i; k < 100; k += items)
    own[k] = k;
  for (int k = i; k < size; k += items)
    large[k] = 1000 * k;
  for (int k = i; k < 128; k += items)
    last[k] = k;
  barrier(CLK_LOCAL_MEM_FENCE);
  out[get_global_id(0)] = own[99 - i] + large[size - 1 - i] + last[127 - i];
}
