// Equal dividends have equal quotients, whether Clang, a function or the kernel divides them.
// Otherwise, `pixel / 255.0f > 96 / 255.0f` would be true for pixel 96.
// Run: out = a bit for each way to compare them, all set.
constant float folded[] = {96 / 255.0f, 97 / 255.0f, 98 / 255.0f, 99 / 255.0f};

float normalise(uchar pixel) { return pixel / 255.0f; }
float normalise_int(int limit) { return limit / 255.0f; }

int compare(uchar pixel, float expected) { return pixel / 255.0f == expected; }
int compare_functions(uchar pixel) { return normalise(pixel) == normalise_int(pixel); }
int compare_signs(uchar pixel, float expected) { return sign(pixel / -255.0f + expected) == 0; }
int compare_array(uchar pixel, float expected)
{
    float a[4];
    for (int i = 0; i < 4; i++)
        a[i] = pixel / 255.0f;
    return a[pixel & 3] == expected;
}
int compare_buffer(uchar pixel, float expected, global float *buffer)
{
    *buffer = pixel / 255.0f;
    return 2 * *buffer == 2 * expected;
}

kernel void equal_quotients(global int *out, global const uchar *pixels, global float *buffer)
{
    size_t i = get_global_id(0);
    uchar pixel = pixels[i];
    out[i] = compare(pixel, folded[i]) | compare_functions(pixel) << 1 |
             compare_signs(pixel, folded[i]) << 2 | compare_array(pixel, folded[i]) << 3 |
             compare_buffer(pixel, folded[i], buffer + i) << 4;
}
