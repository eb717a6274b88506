// Some chips have less local memory than OpenCL guarantees. Functions that kernels share have their
// variables at the same address for all of them.
__attribute__((noinline)) int sum(local const int *p, uint k) {
  return p[k] + p[k / 2];
}

kernel void large(global int *out, int n) {
  local int a[6000], b[2000];
  uint i = get_local_id(0);
  for (uint k = i; k < 6000; k += 64)
    a[k] = k * n;
  for (uint k = i; k < 2000; k += 64)
    b[k] = k - n;
  barrier(CLK_LOCAL_MEM_FENCE);
  out[i] = sum(a, 5999 - i) + sum(b, 1999 - i);
}

kernel void small(global int *out) {
  local int c[64];
  uint i = get_local_id(0);
  c[i] = i * i;
  barrier(CLK_LOCAL_MEM_FENCE);
  out[i] = sum(c, 63 - i);
}
