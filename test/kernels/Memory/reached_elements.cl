// A constant vector whose index can only select some elements: every second one, the first ones, one of two, some in the middle, the last ones.
// Run: out and in = one number for each work-item.

kernel void reached_elements(global int *out, global const uint *in)
{
    const int16 primes = (int16)(2, 3, 5, 7, 11, 13, 17, 19, 23, 29, 31, 37, 41, 43, 47, 53);
    const uint i = in[get_global_id(0)];

    out[get_global_id(0)] = primes[2 * (i & 7) + 1] + 100 * primes[i % 3] + 10000 * primes[4 * (i >> 31) + 6] -
                            1000000 * primes[(i & 3) + 5] + 100000000 * (primes[i % 5 + 11] & 15);
}
