// Indexes that wrap around a border: in the range that needs no division and outside of it, with negative and very large
// lengths, from loops that count up and down, and unsigned ones that overflow.
uint neighbours(int x, int w)
{
    uint sum = 0;
    for (int d = -2; d <= 2; ++d)
        if (d)
            sum = sum * 11 + (x + d + w) % w;
    return sum * 11 + (x - 1) % w;
}

uint unsigned_neighbours(uint x, uint w)
{
    return (x - 1 + w) % w * 31 + (x + 1) % w * 7 + (x + w + 1) % w + (x - 1) % w * 3;
}

uint forwards(int x, int w, int n)
{
    uint sum = 0;
    for (int j = 0; j < n; ++j)
        sum = sum * 3 + (x + j) % w;
    return sum;
}

uint backwards(int x, int w, int n)
{
    uint sum = 0;
    for (int j = 0; j < n; ++j)
        sum = sum * 3 + (x - j + w) % w;
    return sum;
}

uint overflowing(uint x, uint w, uint n)
{
    uint sum = 0;
    for (uint j = 0; j < n; ++j)
        sum = sum * 3 + (x + j) % w + (x - 3 * j) % 7;
    return sum;
}

uint columns(int n)
{
    uint sum = 0;
    for (int j = 0; j < n; j += 3)
        sum = sum * 3 + j % 10;
    for (int j = n; j > 0; j -= 2)
        sum = sum * 3 + j % 100;
    return sum;
}

kernel void periodic_indexes(global int *out, int w, int large, uint huge)
{
    int i = get_global_id(0);
    out += i * 14;
    out[0] = neighbours(i, w);
    out[1] = neighbours(i * 5 - 20, w);
    out[2] = neighbours(i, -w);
    out[3] = neighbours(i, large);
    out[4] = neighbours(large - i, large);
    out[5] = unsigned_neighbours(i, w);
    out[6] = unsigned_neighbours(i, huge);
    out[7] = unsigned_neighbours(huge - i, huge);
    out[8] = forwards(i, w, 20);
    out[9] = forwards(i - 10, w, i);
    out[10] = backwards(i, w, i + 9);
    out[11] = overflowing(i - 8, w, 20);
    out[12] = overflowing(i + huge, huge, 20);
    out[13] = columns(i * 7);
}
