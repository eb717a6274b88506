// Barriers in a loop: a three-dimensional work-group updates a local array of structures.
typedef struct {
  int value, age;
} cell;

kernel void barriers_in_loops(global int *out, global const int *in,
                              int steps) {
  local cell cells[2][32];
  int x = get_local_id(0), y = get_local_id(1), z = get_local_id(2),
      here = (z * 4 + y) * 4 + x;
  size_t at = (get_global_id(2) * get_global_size(1) + get_global_id(1)) *
                  get_global_size(0) +
              get_global_id(0);
  cells[0][here] = (cell){in[at], 0};
  int now = 0;
  for (int s = 0; s < steps; s++, now ^= 1) {
    barrier(CLK_LOCAL_MEM_FENCE);
    local const cell *from = cells[now];
    cell next = from[here];
    int around =
        from[here ^ 1].value + from[here ^ 4].value + from[here ^ 16].value;
    if (around > next.value) {
      next.value = around - next.value / 2;
      next.age++;
    } else if (x == y) {
      next.value = -next.value;
    }
    cells[now ^ 1][here] = next;
  }
  out[at] = cells[now][here].value * 8 + cells[now][here].age;
}
