// Work-group functions by type, in a group of one and a half waves.
kernel void together(global int *i, global long *l, global float *f) {
  size_t id = get_global_id(0), size = get_global_size(0);
  int x = i[id];
  i[id] = work_group_reduce_add(x);
  i[size + id] = work_group_scan_inclusive_max(x);
  i[2 * size + id] = work_group_scan_exclusive_add(x);
  i[3 * size + id] = work_group_broadcast(x, 70) + work_group_any(x > 98) +
                     2 * work_group_all(x > -100);
  long y = l[id];
  l[id] = work_group_reduce_min(y);
  l[size + id] = work_group_scan_inclusive_add(y);
  l[2 * size + id] = work_group_scan_exclusive_max(y);
  float z = f[id];
  f[id] = work_group_reduce_max(z);
  f[size + id] = work_group_scan_exclusive_add(z);
}
