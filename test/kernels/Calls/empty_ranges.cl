// An empty range starts no work-item, and commands that wait for its end are executed.
kernel void empty_ranges(global int *out, global const int *sizes) {
  const int id = get_global_id(0);
  clk_event_t done;
  const size_t plane[2] = {2, sizes[id]};
  int failures = enqueue_kernel(
      get_default_queue(), CLK_ENQUEUE_FLAGS_NO_WAIT, ndrange_1D(sizes[id]), 0,
      0, &done, ^(local void *unused) { atomic_inc(out + id); }, 16u);
  failures += enqueue_kernel(get_default_queue(), CLK_ENQUEUE_FLAGS_NO_WAIT,
                             ndrange_2D(plane), ^{ atomic_inc(out + 4 + id); });
  failures += enqueue_kernel(get_default_queue(), CLK_ENQUEUE_FLAGS_NO_WAIT,
                             ndrange_1D(1), 1, &done, 0,
                             ^{ out[8 + id] = out[id] * 10 + 1; });
  release_event(done);
  out[12 + id] = failures;
}
