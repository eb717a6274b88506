// Elements more than 2 GB behind a pointer, with an index that may be negative.
kernel void far_atomics(global int *to, uint away, int index) {
  const int i = get_global_id(0);
  global int *from = (global int *)((size_t)to - away);
  atomic_add(from + index + i, i + 1);
}
