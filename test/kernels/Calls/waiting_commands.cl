// Commands wait for events that later ones complete, and for those that a command has enqueued.
// They aren't started after an error.
kernel void waiting_commands(global int *out) {
  const queue_t queue = get_default_queue();
  clk_event_t user = create_user_event(), chain, marked;
  enqueue_kernel(queue, CLK_ENQUEUE_FLAGS_NO_WAIT, ndrange_1D(1), 1, &user, 0, ^{
    out[0] = out[1] + 1;
  });
  enqueue_kernel(queue, CLK_ENQUEUE_FLAGS_NO_WAIT, ndrange_1D(1), 0, 0, &chain, ^{
    out[1] = 10;
    enqueue_kernel(get_default_queue(), CLK_ENQUEUE_FLAGS_WAIT_KERNEL, ndrange_1D(1), ^{
      out[1] += 20;
      enqueue_kernel(get_default_queue(), CLK_ENQUEUE_FLAGS_WAIT_KERNEL, ndrange_1D(1), ^{
        out[1] += 30;
      });
    });
  });
  enqueue_marker(queue, 1, &chain, &marked);
  enqueue_kernel(queue, CLK_ENQUEUE_FLAGS_NO_WAIT, ndrange_1D(1), 1, &marked, 0, ^{
    out[2] = out[1] + 2;
    set_user_event_status(user, CL_COMPLETE);
  });

  clk_event_t failed = create_user_event(), skipped;
  enqueue_kernel(queue, CLK_ENQUEUE_FLAGS_NO_WAIT, ndrange_1D(1), 1, &failed, &skipped, ^{ out[3] = 1; });
  enqueue_kernel(queue, CLK_ENQUEUE_FLAGS_NO_WAIT, ndrange_1D(1), 1, &skipped, 0, ^{ out[4] = 1; });
  set_user_event_status(failed, -1);
  release_event(failed);
  release_event(skipped);
  release_event(user);
  release_event(chain);
  release_event(marked);
}
