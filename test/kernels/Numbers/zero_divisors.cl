// Divisions of integers by zero change no other value.
// Run: out = 4 ints for each work-item, a mean only if there are more than 2 values.
kernel void means(global int *out, global const int *sums, global const int *counts)
{
    size_t i = get_global_id(0);
    int sum = sums[i], count = counts[i];
    int valid = count > 2;
    int n = valid ? count : 0;
    out[4 * i] = valid;
    int mean = sum / n;
    out[4 * i + 1] = valid ? mean : -1;

    int even = ~count & 1;
    uint step = even ? 0 : count;
    out[4 * i + 2] = even;
    uint rest = (uint)sum % step;
    out[4 * i + 3] = even ? -1 : rest;
}
