// One pointer for private, local and global memory, and pointers in arrays.
int sum(const int *p, int n) {
  int s = 0;
  while (n--)
    s = s * 3 + *p++;
  return s;
}

void swap(int **a, int **b) {
  int *t = *a;
  *a = *b;
  *b = t;
}

// 100 global, 210 local, 400 private.
int kind(int *p) {
  return (to_global(p) ? 100 : 0) + (to_local(p) ? 200 : 0) +
         (to_private(p) ? 400 : 0) + (get_fence(p) == CLK_LOCAL_MEM_FENCE ? 10 : 0);
}

kernel void pointers_of_all_kinds(global int *out, global int *data,
                                  local int *tile) {
  int i = get_global_id(0), l = get_local_id(0);
  int own[4] = {i, i + 1, i * 2, 7};
  tile[l] = data[i] * 2;
  barrier(CLK_LOCAL_MEM_FENCE);
  int *places[3] = {own, data + 2 * i, tile + (l & 7)};
  if (i & 2)
    swap(&places[0], &places[i % 3]);
  int s = sum(places[0], 2) - sum(places[1], 2) + sum(places[2], 4);
  barrier(CLK_LOCAL_MEM_FENCE | CLK_GLOBAL_MEM_FENCE);
  *(i & 1 ? (int *)&tile[l] : (int *)&data[2 * i]) = s;
  out[i] = s + tile[l] + kind(places[i % 3]);
}
