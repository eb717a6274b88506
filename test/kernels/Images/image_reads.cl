// Every function that reads images, for every shape, compared with the same data in buffers.
constant sampler_t nearest = CLK_ADDRESS_CLAMP | CLK_FILTER_NEAREST;
constant sampler_t edge = CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST;
constant sampler_t norm =
    CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST | CLK_NORMALIZED_COORDS_TRUE;
#define CHECK(N, C)                                                            \
  if (!(C))                                                                    \
  atomic_inc(&bad[N])
kernel void image_reads(global int *bad, image1d_t a, global const int4 *da,
                        image1d_array_t b, global const int4 *db, image2d_t c,
                        global const int4 *dc, image2d_array_t d,
                        global const int4 *dd, image3d_t e,
                        global const int4 *de, image1d_buffer_t f,
                        global const int4 *df) {
  int i = get_global_id(0);
  int x = i % 8, y = i / 8 % 4, z = i / 32;
  CHECK(0, all(read_imagei(a, nearest, x) == da[x]));
  CHECK(1, all(read_imagei(a, x) == da[x]));
  CHECK(2, all(read_imagei(a, norm, (x + 0.5f) / 8) == da[x]));
  CHECK(3, all(read_imagei(b, nearest, (int2)(x, y)) == db[x + 8 * y]));
  CHECK(4, all(read_imagei(b, (int2)(x, y)) == db[x + 8 * y]));
  CHECK(5, all(read_imagei(b, norm, (float2)((x + 0.5f) / 8, y)) ==
               db[x + 8 * y]));
  CHECK(6, all(read_imagei(c, nearest, (int2)(x, y)) == dc[x + 8 * y]));
  CHECK(7, all(read_imagei(c, (int2)(x, y)) == dc[x + 8 * y]));
  CHECK(8, all(read_imagei(c, edge, (float2)(x + .5f, y + .25f)) ==
               dc[x + 8 * y]));
  CHECK(9, all(read_imagei(d, nearest, (int4)(x, y, z, 77)) ==
               dd[x + 8 * y + 32 * z]));
  CHECK(10, all(read_imagei(d, (int4)(x, y, z, 0)) == dd[x + 8 * y + 32 * z]));
  CHECK(11, all(read_imagei(d, norm,
                            (float4)((x + .5f) / 8, (y + .5f) / 4, z, 0)) ==
                dd[x + 8 * y + 32 * z]));
  CHECK(12, all(read_imagei(e, nearest, (int4)(x, y, z, 0)) ==
                de[x + 8 * y + 32 * z]));
  CHECK(13, all(read_imagei(e, (int4)(x, y, z, 0)) == de[x + 8 * y + 32 * z]));
  CHECK(14, all(read_imagei(e, edge, (float4)(x, y, z, 0)) ==
                de[x + 8 * y + 32 * z]));
  CHECK(15, all(read_imagei(f, x) == df[x]));
  // Sampler values of all integer types.
  CHECK(0, all(read_imagei(a, (char)CLK_FILTER_NEAREST, x) == da[x]));
  CHECK(0, all(read_imagei(a, sizeof(int4), x) == da[x]));
  CHECK(0, all(read_imagei(a, ({ 16; }), x) == da[x]));
  CHECK(16, all(read_imagei(c, edge, (int2)(x + 8, -y)) == dc[7]));
  CHECK(17, all(read_imagei(c, nearest, (int2)(x + 8, -y)) == (int4)(0)));
  CHECK(18, get_image_width(a) == 8 && get_image_width(b) == 8 &&
                get_image_width(c) == 8 && get_image_width(d) == 8 &&
                get_image_width(e) == 8 && get_image_width(f) == 8);
  CHECK(19, get_image_height(c) == 4 && get_image_height(d) == 4 &&
                get_image_height(e) == 4 && get_image_depth(e) == 3);
  CHECK(20, get_image_array_size(b) == 4 && get_image_array_size(d) == 3);
  CHECK(21, all(get_image_dim(c) == (int2)(8, 4)) &&
                all(get_image_dim(d) == (int2)(8, 4)) &&
                all(get_image_dim(e) == (int4)(8, 4, 3, 0)));
  CHECK(22, get_image_channel_data_type(c) == CLK_SIGNED_INT32 &&
                get_image_channel_order(e) == CLK_RGBA);
}
