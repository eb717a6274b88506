// Queries of dimensions that are only
// known at run time, or don't exist.
kernel void dimensions(global uint *out) {
  uint i = get_global_id(1) * 8 + get_global_id(0), d = i % 5;
  out += 9 * i;
  out[0] = get_global_size(d);
  out[1] = get_global_id(d);
  out[2] = get_local_size(d);
  out[3] = get_local_id(d);
  out[4] = get_num_groups(d);
  out[5] = get_group_id(d);
  out[6] = get_global_offset(d);
  out[7] = get_num_groups(3) * 10 + get_group_id(7);
  out[8] = d < 3 ? get_group_id(d) : 9;
}
