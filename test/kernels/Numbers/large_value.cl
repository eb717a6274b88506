// An argument that only fits without a sign.
kernel void large_value(global ulong *out, ulong limit) { *out = limit; }
