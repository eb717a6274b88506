// Divisions of integers by zero change no other value, nor other elements of a vector.
// Run: out = 4 ints for each work-item, a mean only if there are more than 2 values;
// shares = 4 vectors for each work-item, without the quotients of divisions by zero.
int4 divide(int4 sum, int4 parts)
{
    return parts != 0 ? sum / parts : -1;
}

kernel void means(global int *out, global const int *sums, global const int *counts, global int4 *shares)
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

    int bits = 0;
    for (uint d = 0; d < 4; ++d)
        bits |= sum % d & (d ? 255 : 0);

    const int4 steps = (int4)(0, -1, 5, 1), least = 0x80000000, none = 0;
    int4 rows = even ? (int4)(0, 4, 0, 6) : (int4)(0, 5, 7, 0);
    shares[4 * i] = divide(sum, (int4)(0, 1, 2, 3));
    shares[4 * i + 1] = none != 0 ? sum / none : bits;
    shares[4 * i + 2] = rows != 0 ? sum % rows : -1;
    shares[4 * i + 3] = steps > 0 ? least / steps : -1;
}

// Where the divisor is 0, out has the constant, not its quotient. The second of four elements
// is the remainder of the least integer and -1.
kernel void portions(global int *out, global const int *counts, int none)
{
    size_t i = get_global_id(0);
    uint count = counts[i], portion = 64 / count;
    out[4 * i] = count ? portion : 64;
    int share = 100 / none, percent = share, least = INT_MIN, step = -1;
    out[4 * i + 1] = none ? share : least % step;
    if (none == 0) {
        percent = 100;
        out[4 * i + 2] = counts[i ^ 1];
    }
    out[4 * i + 3] = percent * 2;
}
