// Kernels in one program call each other and share functions and local memory.
__attribute__((noinline)) int fold(local int *tile, int n) {
  int s = 0;
  for (int i = 0; i < n; i++)
    s = s * 2 + tile[i];
  return s;
}

kernel void first(global int *out, global const int *in) {
  out[get_global_id(0)] = in[get_global_id(0)] + 1;
}

kernel void second(global int *out, global const int *in) {
  int i = get_global_id(0);
  if (i & 1)
    first(out, in);
  else
    out[i] = -in[i];
}

kernel void kernels_that_call(global int *out, global const int *in) {
  local int tile[16];
  second(out, in);
  int i = get_global_id(0);
  tile[get_local_id(0)] = out[i];
  barrier(CLK_LOCAL_MEM_FENCE);
  first(out, in);
  out[i] += fold(tile, 16 - (i & 7));
}
