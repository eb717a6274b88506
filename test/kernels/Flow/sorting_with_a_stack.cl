// Private arrays with indexes that are only known at run time.
kernel void sorting_with_a_stack(global short *out, global const short *in) {
  int i = get_global_id(0), top = 0;
  short a[32];
  uchar2 stack[16];
  for (int k = 0; k < 32; k++)
    a[k] = in[i * 32 + k];
  stack[top++] = (uchar2)(0, 31);
  while (top) {
    uchar2 range = stack[--top];
    int lo = range.x, hi = range.y, l = lo, h = hi;
    short pivot = a[(lo + hi) / 2];
    while (l <= h) {
      while (a[l] < pivot)
        l++;
      while (a[h] > pivot)
        h--;
      if (l <= h) {
        short t = a[l];
        a[l++] = a[h];
        a[h--] = t;
      }
    }
    if (lo < h)
      stack[top++] = (uchar2)(lo, h);
    if (l < hi)
      stack[top++] = (uchar2)(l, hi);
  }
  for (int k = 0; k < 32; k++)
    out[i * 32 + k] = a[k];
}
