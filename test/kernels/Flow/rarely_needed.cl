// Long computations whose results only some work-items need.
uint mix(uint x, uint y)
{
    uint4 h = x + (uint4)(0, 1, 2, 3);
    for (uint j = 0; j < 6; ++j)
        h = (h ^ (h >> 5)) * 73 + y + j;
    return h.x ^ h.y ^ h.z ^ h.w;
}

kernel void rarely_needed(global uint *out, global const int *in, global int *memory)
{
    local uint neighbours[64];
    const int i = get_global_id(0), v = in[i], w = in[i + 1];

    const uint a = mix(v, 1);
    const uint first = v > 40 ? a : v;

    // Two results share most of their computation, and one of them is selected in the other case as well.
    uint second = v, third = w;
    const uint b = mix(w, v);
    if (w < 10) {
        second = b * 2;
        third = second ^ b;
    }

    // All work-items contribute to the sum that few use.
    const uint sum = work_group_reduce_add(a);
    neighbours[i] = second;
    barrier(CLK_LOCAL_MEM_FENCE);
    const uint c = mix(neighbours[i ^ 1], sum);
    barrier(CLK_LOCAL_MEM_FENCE);
    neighbours[i] = 0;

    // The old element is needed after its store.
    const uint d = mix(memory[i], 7);
    memory[i] = v;

    uint rest = 0;
    for (int j = 0; j < 5; ++j) {
        const uint e = mix(rest, j);
        rest = (v + j) % 3 ? rest + 1 : e;
    }

    out[i * 8] = first;
    out[i * 8 + 1] = second;
    out[i * 8 + 2] = third;
    if (v % 7 == 0) {
        out[i * 8 + 3] = c;
        out[i * 8 + 4] = d;
    }
    out[i * 8 + 5] = neighbours[i ^ 1];
    out[i * 8 + 6] = rest;
}
