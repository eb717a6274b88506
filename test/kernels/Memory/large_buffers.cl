// An element that lies 4 GB away from its pointer, or more.
kernel void large_buffers(global int *from, global int *to, int one) {
  const int i = get_global_id(0);
  const ptrdiff_t far = (to - from) * one;
  from[far + i] += from[i];
}
