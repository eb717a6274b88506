// Kernels that enqueue blocks with captured values; blocks that enqueue others, with local memory,
// ranges of several dimensions and events.
typedef struct {
  char tag;
  long wide;
  float3 place;
} Record;

global int launches = 0;

int spread(global int *out, Record r, int depth) {
  atomic_add(&launches, 1);
  if (!depth)
    return 0;
  // Each level enqueues the next one.
  return enqueue_kernel(get_default_queue(), CLK_ENQUEUE_FLAGS_NO_WAIT,
                        ndrange_2D((size_t[]){2, 2}, (size_t[]){2, 1}), ^{
    const int place = 16 * depth + 4 * r.tag + 2 * get_global_id(1) + get_global_id(0);
    out[place] = (int)(r.wide >> 32) * (int)r.place.z + depth;
  });
}

kernel void device_queue(global int *out, constant int *factors, int k) {
  const int id = get_global_id(0);
  Record r = {id, (long)(id + k) << 32, (float3)(1, 2, factors[id])};
  int failures = 0;
  for (int depth = 0; depth < 3; ++depth)
    failures += spread(out, r, depth) != CLK_SUCCESS;

  clk_event_t first, second;
  short8 values = (short8)(id) + (short8)(0, 1, 2, 3, 4, 5, 6, 7);
  global int *sums = out + 64;
  failures += enqueue_kernel(
      get_default_queue(), CLK_ENQUEUE_FLAGS_WAIT_KERNEL, ndrange_1D(8, 4), 0, 0,
      &first, ^(local void *a, local void *b) {
        local int *turned = a;
        local short *other = b;
        const int l = get_local_id(0);
        turned[3 - l] = values.s5 * factors[1] + l;
        other[l] = l * k;
        barrier(CLK_LOCAL_MEM_FENCE);
        atomic_add(sums + id, turned[l] * (l + 1) + other[3 - l]);
      }, 16u, 8u);
  failures += enqueue_kernel(get_default_queue(), CLK_ENQUEUE_FLAGS_NO_WAIT,
                             ndrange_1D(1), 1, &first, &second, ^{
    // Blocks enqueue blocks.
    const int sum = sums[id];
    enqueue_kernel(get_default_queue(), CLK_ENQUEUE_FLAGS_WAIT_KERNEL,
                   ndrange_1D(1), ^{ sums[8 + id] = sum * 2 + launches; });
  });
  release_event(first);
  release_event(second);
  out[80 + id] = failures;
}
