// Texels of writable images at 16-bit coordinates, some of them out of bounds.
kernel void short_coordinates(read_write image2d_t texels,
                              read_write image1d_t row, global int *out,
                              global const short2 *places) {
  const int i = get_global_id(0), n = get_global_size(0);
  const short2 at = places[i];
  out[i] = read_imagei(texels, convert_int2(at)).x;
  out[i + n] = read_imagei(row, at.y).x;
  // A 32-bit coordinate next to a 16-bit one needs a register of its width.
  out[i + 2 * n] = read_imagei(texels, (int2)(at.x, i / 9)).x + at.x;
}
