// Quotients by constants are integers if the exact quotients are: 3600 / 60.0f is 60.
// Run: out = 4 ints for each work-item, which are all equal to its count.
kernel void whole_quotients(global int *out, global const int *counts)
{
    size_t i = get_global_id(0);
    int n = counts[i];
    out[4 * i] = (int)(60 * n / 60.0f);
    out[4 * i + 1] = (int)half_divide(-1920 * n, -1920.0f);
    out[4 * i + 2] = convert_int2((float2)(26, 13) * n / 13.0f).y;
    float x = 0.9375f * n;
    x /= 0.9375f;
    out[4 * i + 3] = (int)x;
}
