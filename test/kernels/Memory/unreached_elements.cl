// Accesses far beyond private arrays, in code that doesn't execute. A function
// without calls accesses them by positive offsets from the stack pointer.
void set(int *a, int count, int value) {
  if (count > 1022)
    a[1022] = value;
}

int4 get(const int4 *a, int count) { return count > 254 ? a[254] : a[0]; }

__attribute__((noinline)) int collect(global const int *in, int n, int i,
                                      int count) {
  int a[16];
  int4 b[16];
  for (int k = 0; k < n; ++k) {
    a[k * 5 & 15] = in[k];
    b[k * 3 & 15] = in[k] * (int4)(1, 2, 3, 4);
  }
  set(a, count, i);
  const int4 four = get(b, count) + b[i & 15];
  return a[i & 15] + four.x * 3 + four.w;
}

kernel void unreached_elements(global int *out, global const int *in, int n,
                               int count) {
  const int i = get_global_id(0);
  out[i] = collect(in + 1, n, in[i], count) + collect(in, n, i, count);
}
