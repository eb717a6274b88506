// Conversions with all rounding modes, and with saturation.
kernel void conversions(global int4 *ints, global uchar4 *bytes,
                        global float4 *floats, global const float *f,
                        global const long *l) {
  int i = get_global_id(0);
  float x = f[i];
  ints[i] = (int4)(convert_int_rte(x), convert_int_rtz(x), convert_int_rtp(x),
                   convert_int_rtn(x));
  bytes[i] = (uchar4)(convert_uchar_sat(x), convert_uchar_sat_rte(x),
                      convert_uchar_sat(l[i]),
                      (uchar)convert_char_sat((int)(l[i] >> 50)));
  int k = (int)(l[i] >> 20);
  floats[i] = (float4)(convert_float_rte(k), convert_float_rtz(k),
                       convert_float_rtp(k), convert_float_rtn(k));
}
