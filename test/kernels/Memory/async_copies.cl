// Asynchronous copies of 75 elements, which isn't a multiple of the number of work-items.
#define COUNT 75
kernel void mirror(global float *out, global const float *in, local float *row) {
  size_t start = get_group_id(0) * COUNT;
  event_t event = async_work_group_copy(row, in + start, COUNT, 0);
  wait_group_events(1, &event);
  for (int i = get_local_id(0); i < COUNT / 2; i += get_local_size(0)) {
    float x = row[i];
    row[i] = row[COUNT - 1 - i];
    row[COUNT - 1 - i] = x;
  }
  barrier(CLK_LOCAL_MEM_FENCE);
  event = async_work_group_copy(out + start, row, COUNT, 0);
  wait_group_events(1, &event);
}
