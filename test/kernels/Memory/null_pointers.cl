// Null pointers are 0, in variables, filled arrays,
// lists and tables, and no variable has address 0.
struct Node {
  int value;
  struct Node *next;
};

int follow(const struct Node *n) {
  int sum = 0;
  for (int steps = 0; n && steps < 9; n = n->next, ++steps)
    sum += n->value;
  return sum;
}

kernel void null_pointers(global int *out, global const int *in, local int *given) {
  const int i = get_global_id(0);
  struct Node list[5] = {{0}};
  for (int k = 0; k < in[i]; ++k) {
    list[k].value = k + 1;
    if (k)
      list[k - 1].next = &list[k];
  }
  int n[4] = {in[i], 6, 7, 8}, after[4] = {in[i], 2, 3, 4};
  int *rows[2][4] = {{n, n + 1, n + 2, n + 3}, {0, 0, 0, 0}};
  local int shared;
  local int *near[4] = {0, &shared, given, 0};
  int *one = in[i] > 2 ? n : 0;
  out += i * 8;
  out[0] = follow(list);
  out[1] = !rows[1][in[i] & 3] + 2 * !rows[0][in[i] & 3] + 4 * (rows[in[i] & 1][0] == n);
  out[2] = *rows[0][in[i] & 3] + 10 * after[in[i] & 3];
  out[3] = !near[in[i] - 1];
  out[4] = one ? *one : -1;
  out[5] = (uint)(size_t)rows[1][i] + (uint)(size_t)near[0];
  out[6] = sizeof(int *) == sizeof(size_t);
  out[7] = (one == 0) + 2 * (one == &n[0]);
}
