// Image filters, whose sums of bytes are converted to bytes again.
kernel void filtered_pixels(global uchar4 *to, global const uchar4 *from, int width) {
  const int x = get_global_id(0), y = get_global_id(1);
  from += y * width + x;
  to += (y * get_global_size(0) + x) * 5;
  // The mean of the adjacent pixels.
  int4 sum = 0;
  for (int j = 0; j < 3; ++j)
    for (int i = 0; i < 3; ++i)
      sum += convert_int4(from[j * width + i]);
  to[0] = convert_uchar4(sum / 9);
  // A grey of the same brightness, and a sum that needs more than 16 bits.
  const uchar4 p = from[0], q = from[1];
  const uchar grey = (p.x * 77 + p.y * 150 + p.z * 29) >> 8;
  to[1] = (uchar4)(grey, (p.x * p.y + q.x * q.y) >> 9, grey - 1, p.w);
  // Blends one pixel with another one.
  const int opacity = p.w;
  to[2] = (uchar4)((p.x * opacity + q.x * (255 - opacity)) / 255, (p.y - q.y) / 2, (p.z - q.z) >> 3,
                   (p.x - q.x) % 7);
  // Differences are signed.
  to[3] = (uchar4)(abs(p.x - q.x), max(p.y - q.y, 0), clamp(2 * p.z - q.z, 0, 255), p.w / (q.w / 16 + 1));
  // The dot product of two vectors of signed bytes, with one unsigned factor.
  const char4 a = as_char4(from[width]), b = as_char4(from[width + 1]);
  to[4] = as_uchar4(a.x * b.x + a.y * b.y + a.z * b.z - a.w * q.w);
}
