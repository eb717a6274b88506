// Structures that are copied to a variable, and then
// modified at their source: loads return the copied value.
struct S {
  int a[12];
  int n, x, y, z;
};

int pick(const struct S *s, int k) { return s->a[k & 7] * s->x + s->a[(k + 1) & 7]; }

kernel void overwritten_structures(global struct S *s, global int *to, int k) {
  const int i = get_global_id(0), n = get_global_size(0);
  struct S t = s[i];
  s[i].a[k & 7] = -1;
  to[i] = pick(&t, k);

  // The store follows the load, but precedes that of the next iteration.
  int sum = 0;
  struct S before = s[i];
  for (int r = 0; r < 4; ++r) {
    sum = sum * 3 + before.a[(r + k) & 3];
    s[i].a[(r + k + 1) & 3] = 1000 + r;
  }
  to[i + n] = sum;

  // Each iteration copies, modifies the source of the previous copy, and reads that copy.
  struct S old = s[i];
  for (int r = 1; r < 4; ++r) {
    s[i].a[r] = 50 * r;
    sum += old.a[(k + r) & 3];
    if (r & 1)
      old = s[i];
    s[i].a[r + 1] = 70 * r;
  }
  to[i + 2 * n] = sum;
}
