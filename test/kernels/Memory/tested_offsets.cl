// A loop only uses an index if it isn't negative; the code after it uses any.
kernel void tested_offsets(global int *counts, global const int *indexes,
                           int middle) {
  int i = indexes[get_global_id(0)];
  global int *from = counts + middle;
  for (int k = 0; k < 100; k++)
    if (i >= 0 && i < indexes[k % 8])
      atomic_add(&from[i], k);
  atomic_sub(&from[i], 5);
}
