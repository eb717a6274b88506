// Loads that both sides of a branch need, before and after stores.
kernel void common_loads(global int *out, global const int *in, global int *shared, global volatile int *changing)
{
    const int i = get_global_id(0);
    int a, b, c = 0;
    if (in[i] % 3) {
        a = in[i + 1] - in[i + 5];
        b = in[i + 2] * 3;
        if (a & 1)
            b += in[i + 7];
        else
            b ^= in[i + 7];
    } else {
        a = in[i + 5];
        b = in[i + 1] + in[i + 2] - in[i + 7];
    }

    // Only the left side loads before it stores.
    if (in[i] & 1) {
        c = shared[i];
        shared[i] = a;
    } else {
        shared[i] = b;
        c = shared[i] + 1;
    }

    // Each side loads once.
    if (b & 2) {
        c += changing[i];
        changing[i] = 5;
    } else {
        c -= changing[i];
        c -= changing[i];
    }
    out[i * 3] = a;
    out[i * 3 + 1] = b;
    out[i * 3 + 2] = c;
}
