// A kernel that calls another one, which shares functions with it.
// Run: data = uint for each work-item, table = 8 uints.
__attribute__((noinline)) static uint mix(uint x, constant uint *table)
{
    return x * 2654435761u ^ table[x & 7];
}

__attribute__((noinline)) static uint mix_twice(uint x, constant uint *table)
{
    return mix(mix(x, table) >> 3, table);
}

__attribute__((reqd_work_group_size(8, 1, 1)))
kernel void scramble(global uint *data, constant uint *table)
{
    size_t i = get_global_id(0);
    data[i] = mix_twice(data[i], table);
}

kernel void scramble_and_add(global uint *data, constant uint *table)
{
    size_t i = get_global_id(0);
    uint before = data[i];
    scramble(data, table);
    data[i] += mix(before, table) + table[2];
}
