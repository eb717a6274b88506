// Structures that are copied into a variable, and then changed where they were
// copied from: each read finds what the copy has found.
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

  // The write comes behind the read, but before that of the next iteration.
  int sum = 0;
  struct S before = s[i];
  for (int r = 0; r < 4; ++r) {
    sum = sum * 3 + before.a[(r + k) & 3];
    s[i].a[(r + k + 1) & 3] = 1000 + r;
  }
  to[i + n] = sum;

  // Each iteration copies, writes where the iteration before has copied, and reads that.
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
