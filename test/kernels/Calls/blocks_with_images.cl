// Enqueued blocks read and write the images that they have captured.
kernel void blocks_with_images(read_only image2d_t from, write_only image1d_t to,
                               sampler_t s, global int4 *out, int k) {
  const int id = get_global_id(0);
  const sampler_t edge = CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST;
  enqueue_kernel(get_default_queue(), CLK_ENQUEUE_FLAGS_NO_WAIT, ndrange_1D(2), ^{
    const int x = get_global_id(0);
    const int4 texel = read_imagei(from, s, (int2)(id, x));
    write_imagei(to, 2 * id + x, texel * k);
    out[2 * id + x] = texel + read_imagei(from, edge, (int2)(100, x));
  });
}
