// Arms that only differ in elements and constants, and some that do a little more.
kernel void equal_arms(global int *out, global const int *in, global const int *other)
{
    const int i = get_global_id(0), at = i + 16, x = in[at], way = in[i];
    int kept = x;
    switch (way % 7) {
    case 0: if (x <= in[at - 1] || x <= in[at + 1]) kept = 0; break;
    case 1: if (x <= in[at - 7] || x <= in[at + 7]) kept = 0; break;
    case 2: if (x <= in[at - 8] || x <= in[at + 8]) kept = 0; break;
    case 3: if (x <= in[at - 9] || x <= in[at + 9]) kept = way; break;
    case 4: if (x <= other[at - 9] || x <= other[at + 9]) kept = 0; break;
    case 5: if (x <= in[at - 2] || x <= in[at + 2]) kept = 0; // falls through
    default: ++kept;
    }
    out[4 * i] = kept;

    // Each arm stores, and loads what it has stored, in this order.
    global int *to = &out[4 * i];
    if (x < 20) {
        if (in[x] > 30) { to[1] = x; to[2] = to[1] + in[at + 1]; } else to[3] = in[at - 1] - x;
    } else if (x < 40) {
        if (in[x - 20] > 40) { to[2] = way; to[3] = to[2] + in[at + 1]; } else to[1] = in[at - 1] - i;
    } else {
        if (in[x - 40] > 50) { to[3] = 5; to[1] = to[3] + in[at + 1]; } else to[2] = in[at - 1] - way;
    }
}
