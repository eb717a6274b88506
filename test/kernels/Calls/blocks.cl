// Blocks at file level and inside a kernel: out[i] = 6 + 8 * i.
int (^__constant next)(int) = ^int(int n) { return n + 1; };

kernel void blocks(global int *out, global const int *in) {
  int i = get_global_id(0);
  out[i] = next(in[i]) + ^(int n) { return n * in[0]; }(i);
}
