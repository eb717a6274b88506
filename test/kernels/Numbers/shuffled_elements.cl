// Each element is selected from two long vectors, with a variable index.
kernel void shuffled_elements(global uint *out, global const uint *in) {
  const int x = get_global_id(0);
  vstore16(shuffle2(vload16(0, in + x), vload16(1, in + x), vload16(x, in)), x,
           out);
}
