// True is -1 in vectors, also where the compiler evaluates constants, and with
// infinities and NaNs.
constant int4 both = (float4)(0, 2, 0, 4) * INFINITY != 1 && (int4)(1, 1, 0, 1);
constant int4 halved = !(uint4)(0, 2, 0, 4) / 2;

kernel void true_elements(global int4 *out) {
  const int i = get_global_id(0);
  const int4 either[2] = {(int4)(0, 2, 0, 4) || (float4)(1, 1, 0, 1) > 0,
                          !((uint4)(0, 2, 0, 4) && 1) >> 1};
  out[3 * i] = both;
  out[3 * i + 1] = halved;
  out[3 * i + 2] = either[i];
}
