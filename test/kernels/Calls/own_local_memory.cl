// Each kernel occupies only the local memory that it needs itself,
// whatever other kernels need: twice 28 KB of 32, with a kernel
// that both call, and 20 KB besides a function of the work-group.
kernel void shared(global int *out) {
  local int s[1024];
  const int i = get_local_id(0);
  s[i * 250] = 10;
  barrier(CLK_LOCAL_MEM_FENCE);
  out[i] = s[(3 - i) * 250];
}

kernel void first(global int *out) {
  local int x[6144];
  const int i = get_local_id(0);
  x[i * 1500] = i;
  shared(out);
  out[i] += x[(3 - i) * 1500];
}

kernel void second(global int *out) {
  local int y[6144];
  const int i = get_local_id(0);
  y[i * 1500] = i * 2;
  shared(out + 4);
  out[i + 4] += y[(3 - i) * 1500];
}

kernel void third(global int *out, local int *x) {
  const int i = get_local_id(0);
  x[i * 1000] = i;
  barrier(CLK_LOCAL_MEM_FENCE);
  out[i + 8] = work_group_reduce_add(i) + x[(3 - i) * 1000];
}
