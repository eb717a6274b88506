// Vectors of three and sixteen elements, swizzles on both sides, and unaligned loads.
kernel void odd_vectors(global int *out, global long16 *wide,
                        global const int *in, global const short *small) {
  int i = get_global_id(0);
  int3 v = vload3(i, in), w = v.zxy;
  v.xz += w.yx * 3;
  w = v > w ? v : -w;
  w += (int3)((int2)1, (v * 2).x);
  vstore3(w ^ (int3)(1, 2, 4), i, out);
  int2 pair = vload2(i, in), opposite = -pair;
  vstore2(10 - pair + opposite.yy, 48 + i, out);
  short16 s = vload16(0, small + i * 7 + 1);
  long16 l = convert_long16(s) * 100000;
  l.odd -= l.even.s76543210;
  l.lo.hi = (long4)(l.sf, l.s0, i, l.s3 >> 5);
  wide[i] = l;
}
