// Both functions read the device's 64-bit clock. That of a wave can be another one.
kernel void device_clock(global int *out) {
  const ulong start = as_ulong(clock_read_hilo_device());
  const uint2 wave = clock_read_hilo_sub_group();
  out[2 * get_global_id(0)] = start && clock_read_device() - start < 1ul << 32;
  out[2 * get_global_id(0) + 1] = wave.x != wave.y;
}
