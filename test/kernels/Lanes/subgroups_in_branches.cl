// Sub-group operations at the end of a branch or of a loop's body.
kernel void subgroups_in_branches(global int *out, global const int *in) {
  size_t id = get_global_id(0), size = get_global_size(0);
  int x = in[id], sum = -1, rounds = 0;
  if (get_group_id(0) & 1)
    sum = sub_group_reduce_add(x);
  out[id] = sum;
  do {
    ++rounds;
    x = sub_group_reduce_max(x) + 1;
  } while (x < 200);
  out[size + id] = rounds;
}
