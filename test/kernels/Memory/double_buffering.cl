// While a work-group processes one row, the next one is copied.
// The loop alternates between two rows with a single bit.
kernel void double_buffering(global int *in, global int *out, int count) {
  local int rows[2][32];
  event_t copies[2] = {async_work_group_copy(rows[0], in, 32, 0), 0};
  const int id = get_local_id(0);
  int sum = 0;
  for (int row = 0; row < count; ++row) {
    const int next = row + 1;
    copies[next & 1] = next < count ? async_work_group_copy(rows[next & 1],
                                                            in + 32 * next, 32, 0)
                                    : 0;
    if (!copies[row & 1])
      break; // No copy returns 0.
    wait_group_events(1, (event_t[1]){copies[row & 1]});
    sum = sum * 3 + rows[row & 1][31 - id];
    barrier(CLK_LOCAL_MEM_FENCE);
  }
  out[id] = sum;
}
