// Image reads after the test for a range, after branches, after calls, and after reads whose results they need;
// work-items outside of the range change nothing.
constant sampler_t near = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP | CLK_FILTER_NEAREST;

__attribute__((noinline)) static float4 sharpen(read_only image2d_t image, int2 at, int width)
{
    if (at.x >= width - 1)
        return 0;
    return 3 * read_imagef(image, near, at) - read_imagef(image, near, at + (int2)(1, 0));
}

kernel void early_fetches(global float4 *out, global int *steps, read_only image2d_t a, read_only image2d_t b,
                          read_only image2d_t places, int width, int height)
{
    const int2 at = (int2)(get_global_id(0), get_global_id(1));
    const int i = at.y * get_global_size(0) + at.x;
    if (at.x >= width || at.y >= height)
        return;

    float4 sum = read_imagef(a, near, at);
    // Both sides branch to the next read.
    if (sum.x > 0.5f)
        sum.y += steps[i] = at.x;
    else
        for (int n = 0; n < at.y; ++n)
            sum.z = sum.z * 0.5f + (steps[i] += n);
    sum += 2 * read_imagef(b, near, at.yx);
    if (steps[i] & 1)
        sum.w += 8;
    sum += 4 * read_imagef(a, near, at + 1);

    // The second coordinate depends on the result of the first read.
    const int4 place = read_imagei(places, near, at);
    if (place.x < 0)
        return;
    sum += 16 * read_imagef(b, near, place.xy);
    out[i] = sum + 32 * sharpen(a, at, width);
}
