// Literals are variables of the function, with an address, in all versions.
typedef struct {
  int a, b;
} pair;

static int join(const pair *p) { return p->a * 100 + p->b; }
static int last(const int *p, int count) { return p[count - 1]; }

kernel void compound_literals(global int *out) {
  const int id = get_global_id(0);
  pair *kept = &(pair){id, 1};
  kept->a += 5;
  for (int i = 0; i < 3; ++i)
    kept->b += join(&(pair){i, id});
  int (*rows)[2] = (int[][2]){{1, 2}, {3, id}};
  out[id] = join(kept) + last((int[]){1, 2, id * 10000}, 3) + rows[1][id & 1];
}
