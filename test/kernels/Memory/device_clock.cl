// All work-items read the same 64-bit clock.
kernel void device_clock(global ulong *out) {
  const uint2 words = clock_read_hilo_device();
  out[2 * get_global_id(0)] = clock_read_device();
  out[2 * get_global_id(0) + 1] = as_ulong(words);
}
