// Divisions of integers by zero change no other value.
// Run: out = 8 ints for each work-item, a mean only if there are more than 2 values.
kernel void means(global int *out, global const int *sums, global const int *counts)
{
    size_t i = get_global_id(0);
    int sum = sums[i], count = counts[i];
    int valid = count > 2;
    int n = valid ? count : 0;
    out[8 * i] = valid;
    int mean = sum / n;
    out[8 * i + 1] = valid ? mean : -1;

    int even = ~count & 1;
    uint step = even ? 0 : count;
    out[8 * i + 2] = even;
    uint rest = (uint)sum % step;
    out[8 * i + 3] = even ? -1 : rest;

    int4 parts = sum / (int4)(2, 0, 3, 4);
    parts.y = 7;
    vstore4(parts, 2 * i + 1, out);
}
