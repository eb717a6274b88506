// A product that wraps: n is odd, so it isn't 0, and n times this factor is 1 for 3.
kernel void wrapped_products(global int *out, int n) {
  const int i = get_global_id(0);
  int a[8];
  a[0] = i;
  a[1] = 2 * i;
  a[(uint)(n | 1) * 2863311531u] = 77;
  out[i] = a[0] + a[1] * 1000;
}
