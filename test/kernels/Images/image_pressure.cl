// Single components of texels, in a work-group that leaves few registers.
constant sampler_t edge = CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST;
kernel __attribute__((reqd_work_group_size(1024, 1, 1))) void
image_pressure(global int *bad, image2d_t c, global const int4 *dc,
               image2d_array_t d, global const int4 *dd, image3d_t e,
               global const int4 *de, sampler_t s, int n) {
  int i = get_global_id(0), x = i % 8;
  int4 s0 = i, s1 = dc[x], q0 = s0, q1 = s1;
  for (int k = 0; k < n; ++k) {
    int z = abs(s0.y) % 8, w = (i + k) % 8, y = w % 4;
    s1.zw += read_imagei(d, (int4)(x, y, 0, 0)).zx;
    q1.zw += dd[x + 8 * y].zx;
    s1.ywxz += read_imagei(e, edge, (float4)(z + 0.5f, x % 4, 1, 0)).xzyw;
    q1.ywxz += de[z + 8 * (x % 4) + 32].xzyw;
    s1.wx += read_imagei(c, s, (int2)(w, i * 3 % 4)).yw;
    q1.wx += dc[w + 8 * (i * 3 % 4)].yw;
    s0.wyzx ^= read_imagei(e, (int4)(3, y, x % 3, 0)).wzyx;
    q0.wyzx ^= de[3 + 8 * y + 32 * (x % 3)].wzyx;
  }
  barrier(CLK_LOCAL_MEM_FENCE);
  if (any(s0 != q0 || s1 != q1))
    atomic_inc(bad);
}
