// The address space of a generic pointer, whether the
// optimiser knows it or not: 1 local, 2 global, 4 private.
global int total = 0;

int ask(int *p) {
  return (to_local(p) != 0) + 2 * (to_global(p) != 0) + 4 * (to_private(p) != 0);
}

kernel void memory_of_pointers(global int *out, local int *near) {
  const int i = get_global_id(0);
  local int shared;
  near[i] = 0;
  int own = i, table[4] = {1, 2, 3, i};
  int *all[] = {near, out, &own};
  out[i * 8] = ask(&own);
  out[i * 8 + 1] = ask(near);
  out[i * 8 + 2] = ask(out);
  out[i * 8 + 3] = ask(&table[i & 3]);
  out[i * 8 + 4] = ask(&shared);
  out[i * 8 + 5] = ask(&total);
  out[i * 8 + 6] = ask(all[i % 3]);
  int *given = all[(i + 1) % 3];
  if (given && *given >= 0)
    out[i * 8 + 6] += 10 * ask(given);
  private int *none[2] = {0, 0};
  local int *nowhere[2] = {0, 0};
  given = none[i & 1];
  int *other = nowhere[i & 1];
  out[i * 8 + 7] = ask(0) + 10 * (to_global(&own + i) == 0) + 20 * !to_local(&total) +
                   40 * !given + 80 * !other;
}
