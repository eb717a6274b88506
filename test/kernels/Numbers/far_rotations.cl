// Sub-group rotations by more lanes than a sub-group has, and by a negative number of lanes.
kernel void far_rotations(global const int *in, global int *out) {
  int id = get_global_id(0), value = in[id % 32];
  out[id] =
      sub_group_rotate(value, -1) + 100 * sub_group_rotate(value, 1000003);
}
