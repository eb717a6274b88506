// Structures that are copied to a variable, and
// indexed at run time: they are read at their source.
struct S {
  int a[12];
  int n, x, y, z;
};

int pick(const struct S *s, int k) { return s->a[k & 7] * s->x + s->a[(k + 1) & 7]; }

kernel void copied_structures(global struct S *s, constant struct S *u,
                              global int *to, int k) {
  const int i = get_global_id(0), n = get_global_size(0);
  struct S t = s[i];
  to[i] = pick(&t, k);

  // One of two sources.
  struct S either;
  if (i & 1)
    either = s[i];
  else
    either = s[n - 1 - i];
  to[i + n] = pick(&either, k + i);

  // Constant memory.
  struct S c = u[i & 3];
  to[i + 2 * n] = pick(&c, i);

  // A different source in each iteration, or the copy of an earlier iteration.
  int sum = 0;
  struct S last = s[i];
  for (int r = 0; r < 5; ++r) {
    struct S now = s[(i + r) % n];
    sum += pick(&now, r) + last.a[(k + r) & 7];
    if (now.n & 1)
      last = s[(i + r) % n];
  }
  to[i + 3 * n] = sum;

  // A copy of a copy.
  struct S second = t;
  to[i + 4 * n] = pick(&second, k + 2);
}
