// Integer texels of which only 16 bits are used: all components,
// single ones, and one that is also used in full width.
constant sampler_t S = CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST;

kernel void narrow_reads(global short4 *a, global ushort4 *b, global short *c, global int4 *d,
                         read_only image2d_t i, read_only image2d_t u, read_write image2d_t w) {
  const int n = get_global_id(0);
  const int2 p = (int2)(n & 7, n >> 3);
  a[n] = convert_short4(read_imagei(i, S, p));
  b[n] = convert_ushort4(read_imageui(u, p)) + (ushort4)(1, 2, 3, 4);
  const ushort4 eighths = as_ushort4(convert_short4(read_imagei(i, p))) >> (ushort)3;
  c[n] = (short)read_imagei(w, p).y - (short)read_imagei(i, S, p + 1).z + eighths.x + eighths.y + eighths.z;
  const int4 whole = read_imagei(i, S, p.yx);
  d[n] = whole * 1000 + convert_int4(convert_short4(whole));
}
