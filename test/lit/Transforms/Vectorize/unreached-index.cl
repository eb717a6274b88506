// In an unreachable block of the unrolled loop, an index depends on itself: the search for its
// possible values must terminate.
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
