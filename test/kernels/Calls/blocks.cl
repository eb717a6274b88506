// Blocks at file scope and in a kernel, in the parentheses that macros leave:
// out[i] = 6 + 8 * i.
int (^__constant next)(int) = (^int(int n) { return n + 1; });

kernel void blocks(global int *out, global const int *in) {
  int i = get_global_id(0);
  int (^same)(int) = {((^(int n) { return n * in[0] / in[0]; }))};
  out[i] = (next)(in[i]) + (same)((^(int n) { return n * in[0]; })(i));
}
