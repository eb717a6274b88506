// Quotients and remainders of integers of all sizes, at the limits of their ranges.
// Run: out = 8 longs for each work-item, a and b = values without a quotient that doesn't fit.
kernel void divisions(global long *out, global const long *a, global const long *b)
{
    size_t i = get_global_id(0);
    long x = a[i], y = b[i];
    ulong ux = as_ulong(x), uy = as_ulong(y);
    global long *o = out + 8 * i;

    o[0] = x / y;
    o[1] = x % y;
    o[2] = as_long(ux / uy);
    o[3] = as_long(ux % (uy >> 7 | 1));
    long2 n = (long2)(x, y), d = (long2)(y, 10), pair = n / d ^ n % d;
    o[4] = pair.x ^ pair.y;
    o[5] = (uint)ux / ((uint)uy | 1) ^ (long)(uint)((int)(x >> 3) % ((int)(y >> 1) | 2)) << 32;
    o[6] = (ushort)ux % ((ushort)uy | 1) ^ (long)((short)(x >> 20) / ((short)y >> 1 | 2)) << 32;
    o[7] = (uchar)ux / ((uchar)uy | 1) ^ (long)((char)(x >> 9) % ((char)y >> 1 | 2)) << 32;
}
