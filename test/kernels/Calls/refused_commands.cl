// An event may replace one that its own command waits for. Markers return the same errors as other
// commands, and a local buffer without elements is an error.
kernel void refused_commands(global int *out, int zero) {
  const queue_t queue = get_default_queue();
  clk_event_t none = CLK_NULL_EVENT, event = create_user_event(), pair[2] = {event, event};
  set_user_event_status(event, CL_COMPLETE);
  const int error = enqueue_kernel(queue, 0, ndrange_1D(1), 1, &none, &event, ^{});
  out[0] = error != CLK_SUCCESS;
  out[1] = enqueue_marker(queue, 1, &none, &event) == error;
  out[2] = enqueue_kernel(queue, 0, ndrange_1D(1), ^(local void *first, local void *second) {}, 4, zero) != CLK_SUCCESS;
  enqueue_kernel(queue, 0, ndrange_1D(1), 1, &event, &event, ^{ out[3] = 5; });
  enqueue_marker(queue, 2, pair, &pair[0]);
  enqueue_kernel(queue, 0, ndrange_1D(1), 1, &pair[0], 0, ^{ out[4] = 6; });
}
