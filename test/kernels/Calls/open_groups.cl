// Work-group sizes that a range doesn't specify are valid on the GPU in all dimensions, and flags
// may have any integer type. Other ranges are queried for their sub-groups.
kernel void open_groups(global int *out) {
  const size_t plane[2] = {50, 40}, narrow[2] = {2, 500}, space[3] = {20, 10, 9};
  const long flags = CLK_ENQUEUE_FLAGS_NO_WAIT;
  const uchar late = CLK_ENQUEUE_FLAGS_WAIT_KERNEL;
  queue_t queue = get_default_queue();
#define COUNT(PLACE)                                                           \
  ^{                                                                           \
    atomic_inc(out + PLACE);                                                   \
    atomic_max(out + PLACE + 1, (int)(get_enqueued_local_size(0) *             \
                                      get_enqueued_local_size(1) *             \
                                      get_enqueued_local_size(2)));            \
  }
  enqueue_kernel(queue, flags, ndrange_2D(plane), COUNT(0));
  enqueue_kernel(queue, late, ndrange_2D(narrow), COUNT(2));
  enqueue_kernel(queue, flags, ndrange_3D(space), COUNT(4));
  enqueue_kernel(queue, late, ndrange_1D(100), COUNT(6));
  out[8] = get_kernel_sub_group_count_for_ndrange(ndrange_1D(1024, 512), ^{}) *
           get_kernel_max_sub_group_size_for_ndrange(ndrange_1D(1), ^{});
}
