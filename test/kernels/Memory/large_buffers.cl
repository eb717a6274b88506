// Elements that are 4 GB or more away from their pointer.
kernel void large_buffers(global int *from, global int *to, int one) {
  const int i = get_global_id(0);
  const ptrdiff_t far = (to - from) * one;
  from[far + i] += from[i];
}
