// Comparisons of vectors return all ones, which are
// extended like other integers: with or without their sign.
kernel void wide_masks(global uint *out, global const ushort *in) {
  const int i = get_global_id(0);
  const ushort2 a = vload2(i, in), b = a.yx;
  const ushort2 above = as_ushort2(a > b);
  const ulong2 wide = convert_ulong2(above);
  out[4 * i] = wide.x + wide.y * 3;
  out[4 * i + 1] = convert_int2(a > b).x;
  out[4 * i + 2] = convert_uint2(as_ushort2(as_short2(a) > as_short2(b))).x;
  out[4 * i + 3] = (ushort)(0 - (a.x < 4096));
}
