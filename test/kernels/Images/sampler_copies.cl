// Samplers initialised from other samplers: an argument, a program variable, and one initialised so itself.
// Run: out = 5 float4 for each work-item; a sampler that clamps to the edge; -cl-std=CL2.0.
constant sampler_t linear = CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_LINEAR;

static float4 read(read_only image2d_t image, sampler_t s, float x) { return read_imagef(image, s, (float2)(x, 0.5f)); }

kernel void sampler_copies(global float4 *out, read_only image2d_t image, sampler_t given)
{
    int i = get_global_id(0);
    const sampler_t first = given, second = first, third = linear;
    const sampler_t nearest = CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST, fourth = nearest;

    out[5 * i] = read_imagef(image, second, (float2)(i + 0.75f, 0.5f));
    out[5 * i + 1] = read(image, first, i + 0.75f);
    out[5 * i + 2] = read_imagef(image, third, (float2)(i + 0.75f, 0.5f));
    out[5 * i + 3] = read(image, fourth, i + 0.75f);

    void (^in_block)(float) = ^(float x) { out[5 * i + 4] = read_imagef(image, second, (float2)(x, 0.5f)); };
    in_block(i + 0.75f);
}
