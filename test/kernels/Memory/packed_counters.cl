// Small counters that are packed into one word as long as none can overflow, and some that can.
static int pick(const int *all, int place) { return all[place]; }

kernel void packed_counters(global int *out, global const uchar *in, int n)
{
    const int i = get_global_id(0);
    out += 32 * i;

    // The first work-item counts everything in the same element.
    int full[4] = {0}, beyond[4] = {0};
    uchar wrapped[2] = {0};
    #pragma unroll 1
    for (int j = 0; j < 255; ++j)
        ++full[in[j] * i & 3];
    #pragma unroll 1
    for (int j = 0; j < 256; ++j)
        ++beyond[(in[j] * i & 3) ^ 3];
    for (int j = 0; j < 300; ++j)
        ++wrapped[in[j] * i & 1];
    for (int k = 0; k < 4; ++k) {
        out[k] = full[k];
        out[4 + k] = beyond[k];
    }
    out[8] = wrapped[0];
    out[9] = wrapped[1];

    // Each iteration begins with zeros; the previous counts determine an order.
    uint order = 0;
    for (int r = 0; r < n; ++r) {
        short ranks[5] = {0};
        for (int j = 0; j < 12; ++j)
            order = order * 3 + ranks[in[12 * r + j + i] % 5]++;
        ranks[in[r] % 5] = 7;
        for (int k = 0; k < 5; ++k)
            out[10 + k] += ranks[k] * (r + 1);
    }
    out[15] = order & 0xffffff;

    // Flags, and sums of small integers. The uninitialised element isn't used.
    bool seen[20] = {false};
    int others = 0;
    uint sums[3];
    sums[0] = sums[2] = 0;
    for (int j = 0; j < n * 8; ++j) {
        const int x = in[i + j] % 20;
        others += !seen[x];
        seen[x] = true;
    }
    for (int j = 0; j < 30; ++j)
        sums[in[i + j] % 3] += in[i + j] >> 4;
    out[16] = others;
    out[17] = sums[0];
    out[18] = sums[2];

    // The value of one counter is the index of another one.
    int links[4] = {0}, found = 0;
    #pragma unroll 1
    for (int j = 0; j < 3; ++j) {
        ++links[in[i + j] & 3];
        found = found * 4 + links[pick(links, in[i + 3 * j] & 3)];
    }
    out[19] = found;
}
