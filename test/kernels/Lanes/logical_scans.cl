// Logical reductions and scans of values that are true, but not 1.
// Run: bad = 9 zeroed ints, which stay zeros; in = ints from 1 on; one work-group of 32; -cl-std=CL3.0.
#define CHECK(N, OPERATION, FIRST, JOIN)                                                                                \
    {                                                                                                                   \
        int all = FIRST, before = FIRST, upto;                                                                          \
        for (int k = 0; k < 32; ++k) {                                                                                  \
            if (k == i)                                                                                                 \
                before = all;                                                                                           \
            all = all JOIN(values[k] != 0);                                                                             \
            if (k == i)                                                                                                 \
                upto = all;                                                                                             \
        }                                                                                                               \
        if (!sub_group_non_uniform_reduce_logical_##OPERATION(values[i]) != !all)                                       \
            atomic_inc(&bad[N]);                                                                                        \
        if (!sub_group_non_uniform_scan_inclusive_logical_##OPERATION(values[i]) != !upto)                              \
            atomic_inc(&bad[N + 1]);                                                                                    \
        if (!sub_group_non_uniform_scan_exclusive_logical_##OPERATION(values[i]) != !before)                            \
            atomic_inc(&bad[N + 2]);                                                                                    \
    }

kernel void logical_scans(global int *bad, global const int *in)
{
    local int values[32];
    int i = get_local_id(0);

    for (int round = 0; round < 2; ++round) {
        // All values are true at first, then some are zero.
        barrier(CLK_LOCAL_MEM_FENCE);
        values[i] = round && i > 5 ? in[i] & 6 : in[i];
        barrier(CLK_LOCAL_MEM_FENCE);
        CHECK(0, and, 1, &)
        CHECK(3, or, 0, |)
        CHECK(6, xor, 0, ^)
    }
}
