// Functions that change their copy of a structure must not change the caller's.
typedef struct {
  int values[4];
  long sum;
} row;
typedef struct {
  row rows[2];
  char name[6];
} table;

__attribute__((noinline)) row scale(row r, int factor) {
  r.sum = 0;
  for (int i = 0; i < 4; i++)
    r.sum += r.values[i] *= factor;
  return r;
}

__attribute__((noinline)) long combine(table a, table b, row *last) {
  a.rows[1] = scale(b.rows[0], 3);
  b.name[2] += 7;
  *last = a.rows[1];
  return a.rows[0].sum + a.rows[1].sum * 2 + b.name[2];
}

kernel void structures_by_value(global int *out, global long *sums,
                                global const int *in) {
  int i = get_global_id(0);
  table t = {{{{in[i], in[i + 64], 3, i}, 5}, {{i, i, i, i}, 6}}, "table"};
  row last;
  sums[i] = combine(t, t, &last) + t.rows[1].sum;
  out[i] = last.values[i & 3] * 100 + t.rows[0].values[1] + t.name[2];
}
