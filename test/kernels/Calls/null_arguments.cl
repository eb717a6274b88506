// Applications pass null for buffers that a kernel doesn't need.
kernel void null_arguments(global int *out, constant int4 *table, constant int4 *no_table, constant int *list, constant int *no_list,
                           global const int *more, global const int *no_more, int n) {
  const int i = get_global_id(0);
  int sum = 0;
  if (table) sum += table[1].y;
  sum += no_table ? no_table[1].y : 10;
  sum += list ? list[i & 3] : 20;
  if (no_list != 0) sum += no_list[i & 3];
  for (int k = 0; k < n; ++k) {
    sum += (more ? more[(i + k) & 7] : 1) * 100;
    sum += (no_more ? no_more[(i + k) & 7] : 1) * 10000;
  }
  out[i] = sum;
}
