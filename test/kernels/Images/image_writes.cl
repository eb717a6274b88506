// Writes to images of every shape, which a second launch reads back.
kernel void write_all(read_write image1d_t a, read_write image1d_array_t b,
                      read_write image2d_t c, read_write image2d_array_t d,
                      read_write image3d_t e, read_write image1d_buffer_t f) {
  int i = get_global_id(0), x = i % 8, y = i / 8 % 4, z = i / 32;
  if (i < 8)
    write_imageui(a, x, (uint4)(i, 1, 2, 3));
  if (i < 32)
    write_imageui(b, (int2)(x, y), (uint4)(i, 2, 3, 4));
  if (i < 32)
    write_imageui(c, (int2)(x, y), (uint4)(i, 3, 4, 5));
  write_imageui(d, (int4)(x, y, z, 9), (uint4)(i, 4, 5, 6));
  write_imageui(e, (int4)(x, y, z, 9), (uint4)(i, 5, 6, 7));
  if (i < 8)
    write_imageui(f, x, (uint4)(i, 6, 7, 8));
  write_imageui(c, (int2)(-1, i), (uint4)(99));
}
#define CHECK(N, C)                                                            \
  if (!(C))                                                                    \
  atomic_inc(&bad[N])
kernel void read_all(global int *bad, read_write image1d_t a,
                     read_write image1d_array_t b, read_write image2d_t c,
                     read_write image2d_array_t d, read_write image3d_t e,
                     read_write image1d_buffer_t f) {
  int i = get_global_id(0), x = i % 8, y = i / 8 % 4, z = i / 32;
  CHECK(0, all(read_imageui(a, x) == (uint4)(x, 1, 2, 3)));
  CHECK(1, all(read_imageui(b, (int2)(x, y)) == (uint4)(i % 32, 2, 3, 4)));
  CHECK(2, all(read_imageui(c, (int2)(x, y)) == (uint4)(i % 32, 3, 4, 5)));
  CHECK(3, all(read_imageui(d, (int4)(x, y, z, 0)) == (uint4)(i, 4, 5, 6)));
  CHECK(4, all(read_imageui(e, (int4)(x, y, z, 0)) == (uint4)(i, 5, 6, 7)));
  CHECK(5, all(read_imageui(f, x) == (uint4)(x, 6, 7, 8)));
  CHECK(6, get_image_width(a) == 8 && get_image_width(b) == 8 &&
               get_image_width(c) == 8 && get_image_width(d) == 8 &&
               get_image_width(e) == 8 && get_image_width(f) == 8);
  CHECK(7, get_image_height(c) == 4 && get_image_height(d) == 4 &&
               get_image_height(e) == 4 && get_image_depth(e) == 3);
  CHECK(8, get_image_array_size(b) == 4);
  CHECK(9, get_image_array_size(d) == 3);
  CHECK(10, all(get_image_dim(c) == (int2)(8, 4)) &&
                all(get_image_dim(d) == (int2)(8, 4)));
  CHECK(11, all(get_image_dim(e) == (int4)(8, 4, 3, 0)));
  CHECK(12, get_image_channel_data_type(c) == CLK_UNSIGNED_INT32 &&
                get_image_channel_order(e) == CLK_RGBA);
  CHECK(13, get_image_channel_data_type(f) == CLK_UNSIGNED_INT32 &&
                get_image_channel_order(f) == CLK_RGBA);
}
