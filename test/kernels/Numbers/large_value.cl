// An argument that only fits into an unsigned integer.
kernel void large_value(global ulong *out, ulong limit) { *out = limit; }
