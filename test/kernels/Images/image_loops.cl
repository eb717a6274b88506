// Coordinates and results of image reads in loops and branches.
kernel void image_loops(global uint *o, image2d_t a, sampler_t s, int n) {
  int x = get_global_id(0), y = 0;
  uint4 best = 0;
  uint h = 7;
  for (int i = 0; i < n; ++i) {
    uint4 v = read_imageui(a, s, (int2)(x, y));
    if (v.x > best.x)
      best = v;
    else if (v.y & 1) {
      h = h * 31 + read_imageui(a, s, (int2)(y, x & 3)).w;
      continue;
    }
    y = v.z % (uint)get_image_height(a);
    x = (x + v.w) % (uint)get_image_width(a);
    if (h > 0xf0000000)
      break;
  }
  o[get_global_id(0)] = best.x + best.y * 3 + best.z * 5 + best.w * 7 + h;
}
