// All work-items read the same 64-bit clock. That of a wave may be another one, with a low value.
kernel void device_clock(global ulong *out) {
  const uint2 words = clock_read_hilo_device();
  out[2 * get_global_id(0)] = clock_read_device();
  out[2 * get_global_id(0) + 1] = as_ulong(words);
  const uint2 wave = clock_read_hilo_sub_group();
  out[8 + get_global_id(0)] = wave.x != wave.y;
}
