// Bytes that are divided by 255 and scaled again are those of a CPU, however the kernel rounds them.
// Run: out = for each way to round them, the number of right bytes, which are all.
kernel void scaled_bytes(global int *out, global const uchar *bytes)
{
    uchar p = bytes[get_global_id(0)];
    int n = p, fifth = n / 51, is_fifth = n % 51 == 0;
    atomic_add(out, convert_uchar_sat(255.0f - p / 255.0f * 255.0f) == 255 - n);
    atomic_add(out + 1, (int)ceil(p / 255.0f * 255) == n);
    atomic_add(out + 2, !is_fifth || (int)ceil(p / 255.0f * 10) == 2 * fifth);
    atomic_add(out + 3, !is_fifth || (int)(10 - p / 255.0f * 10) == 10 - 2 * fifth);
    atomic_add(out + 4, !is_fifth || (int)(p / 255.0f * 125 - 50) == 25 * fifth - 50);
}
