// An index of the unrolled loop is made of itself in a block that nobody reaches:
// what it can lead to is found nevertheless.
// RUN: kclc --link "--link-options=-llvm -bb36-vectorizer" %s
kernel void sorted(global int *o, global const ushort *in) {
  ushort v[16];
  for (int k = 0; k < 16; ++k) {
    int j = k;
    for (; j > 0 && v[j - 1] > in[k]; --j)
      v[j] = v[j - 1];
    v[j] = in[k];
  }
  for (int k = 0; k < 16; ++k)
    o[k] = v[k];
}
