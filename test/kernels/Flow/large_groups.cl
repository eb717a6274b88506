// A counting sort by the 256 work-items of a group, with atomic counters.
kernel void large_groups(global int *out, global int *totals,
                         global const uint *in) {
  local int counts[16], starts[16];
  local uint sorted[256];
  int l = get_local_id(0);
  uint x = in[get_global_id(0)], bin = x & 15;
  if (l < 16)
    counts[l] = 0;
  barrier(CLK_LOCAL_MEM_FENCE);
  atomic_inc(&counts[bin]);
  barrier(CLK_LOCAL_MEM_FENCE);
  if (l == 0)
    for (int s = 0, k = 0; k < 16; s += counts[k++])
      starts[k] = s;
  barrier(CLK_LOCAL_MEM_FENCE);
  if (l < 16)
    totals[get_group_id(0) * 16 + l] = starts[l];
  barrier(CLK_LOCAL_MEM_FENCE);
  sorted[atomic_inc(&starts[bin])] = bin;
  barrier(CLK_LOCAL_MEM_FENCE);
  out[get_global_id(0)] = sorted[l] * 1000 + sorted[255 - l];
}
