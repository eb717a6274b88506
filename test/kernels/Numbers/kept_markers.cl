// Selects that keep the values outside of a range, such as markers, and replace
// those inside; and a clamp in the same form.
kernel void kept_markers(global int *out, global short *small,
                         global const int *in) {
  const int i = get_global_id(0), x = in[i];
  const uint sum = x + 100;
  out += i * 4;
  out[0] = (uint)x > 255 ? x : x < 128 ? 0 : 255;
  out[1] = sum > 200 ? x : x > 9 ? 50 : -50;
  out[2] = (uint)x > (uint)-101 ? x : x < -60 ? -100 : 0;
  out[3] = sum;
  small[i] = (uint)x > 256 ? (short)x : x < 99 ? 0 : 256;
}
