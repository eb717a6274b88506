// A call returns more registers than the smallest register budget contains, and the scheduler mixes
// the copies out of these with the following instructions.
__attribute__((noinline)) ulong16 turn(ulong16 v, uint by) {
  return v.s123456789abcdef0 * by + v;
}
kernel void wide_result(global const uint *in, global ulong *out) {
  const uint i = get_global_id(0);
  const uint a = in[i], b = in[i + 1], c = in[i + 2], d = in[i + 3];
  ulong16 v = (ulong16)(a, b, c, d, a, b, c, d, a, b, c, d, a, b, c, d);
  v = turn(v, i);
  v = v * in[(a & b) % 8] + in[(c | d) % 8];
  const ulong8 halves = 3 * v.lo + v.hi;
  const ulong4 quarters = halves.lo ^ 5 * halves.hi;
  out[i] = quarters.x ^ quarters.y ^ quarters.z ^ quarters.w;
}
