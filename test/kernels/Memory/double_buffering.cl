// While a work-group processes one row, the next one is copied.
// The loop alternates between two rows with a single bit.
kernel void double_buffering(global int *in, global int *out, int count) {
  local int rows[2][32];
  event_t copies[2];
  const int id = get_local_id(0);
  int sum = 0;
  copies[0] = async_work_group_copy(rows[0], in, 32, 0);
  for (int row = 0; row < count; ++row) {
    if (row + 1 < count)
      copies[(row + 1) & 1] = async_work_group_copy(rows[(row + 1) & 1],
                                                    in + 32 * (row + 1), 32, 0);
    wait_group_events(1, &copies[row & 1]);
    sum = sum * 3 + rows[row & 1][31 - id];
    barrier(CLK_LOCAL_MEM_FENCE);
  }
  out[id] = sum;
}
