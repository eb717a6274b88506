// Functions that Clang provides in every language, as headers for C and OpenCL call them.
// Run: n = 32 longs and f = 4 floats, zeroed; from = 4 floats; one work-group of 32; -cl-std=CL2.0.
#define EACH(P)                                                                                                         \
    __atomic_fetch_add(&P[0], x, __ATOMIC_SEQ_CST);                                                                     \
    __sync_fetch_and_sub(&P[1], x);                                                                                     \
    __atomic_fetch_max(&P[2], x, __ATOMIC_RELAXED);                                                                     \
    __atomic_fetch_min(&P[3], -x, __ATOMIC_RELAXED);                                                                    \
    __atomic_fetch_or(&P[4], 1L << (i + 20), __ATOMIC_ACQUIRE);                                                         \
    __sync_xor_and_fetch(&P[5], x);                                                                                     \
    for (long old; old = __atomic_load_n(&P[6], __ATOMIC_RELAXED), !__sync_bool_compare_and_swap(&P[6], old, old + x);) \
        ;                                                                                                               \
    if (i == 0) {                                                                                                       \
        __atomic_store_n(&P[7], x * 3, __ATOMIC_RELEASE);                                                               \
        P[8] = __atomic_exchange_n(&P[7], x * 5, __ATOMIC_ACQ_REL);                                                     \
    }

// Adjacent parts of words, and operations that have no instruction.
#define PARTS(TYPE, P)                                                                                                  \
    __sync_fetch_and_add((volatile TYPE *)&P + i % 3, (TYPE)(i + 1));                                                   \
    __atomic_fetch_nand((volatile TYPE *)&P + 3, 1, __ATOMIC_RELAXED);                                                  \
    for (TYPE old = 0; !__atomic_compare_exchange_n((TYPE *)&P + 4, &old, (TYPE)(old + 2), true, 0, 0);)                 \
        ;

// Smaller than the operands of the GPU's atomic exchange.
global char alone;

kernel void foreign_functions(global long *n, global float *f, global const float *from)
{
    local long shared[9];
    int i = get_local_id(0);
    long x = (i + 1) * 0x100000001L;

    if (i < 9)
        shared[i] = 0;
    barrier(CLK_LOCAL_MEM_FENCE);
    EACH(n)
    EACH(shared)
    barrier(CLK_LOCAL_MEM_FENCE);
    if (i < 9)
        n[9 + i] = shared[i];
    if (i < 4) {
        n[18 + i] = __builtin_lrintf(from[i]) + 1000 * __builtin_lroundf(from[i]);
        f[i] = __builtin_canonicalizef(from[i]);
    }
    local long parts[8];
    if (i < 8)
        parts[i] = 0;
    barrier(CLK_LOCAL_MEM_FENCE);
    PARTS(uchar, parts[0])
    PARTS(ushort, parts[1])
    PARTS(uint, parts[3])
    barrier(CLK_LOCAL_MEM_FENCE);
    if (i < 6)
        n[24 + i] = parts[i];
    if (i == 0) {
        n[30] = __atomic_test_and_set(&parts[6], 5) + 2 * __atomic_test_and_set(&parts[6], 5);
        __atomic_clear(&parts[6], 5);
        n[31] = parts[6];
    }
    if (i == 0) {
        alone = 1;
        __atomic_fetch_or(&alone, 4, __ATOMIC_RELAXED);
        n[22] = (int)__builtin_object_size(from, 0) + alone - 5;
        n[23] = (int)__builtin_object_size(&shared[2], 0);
    }
}
