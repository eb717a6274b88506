// A structure is copied in one iteration of an irreducible
// loop, and read in the next one, after its source has changed.
struct S {
  uint a[8];
};

kernel void loop_with_two_entries(global uint *restrict to, global uint *restrict from,
                                  global const uint *restrict start, int n) {
  uint i = n, sum = 0;
  struct S s = *(global const struct S *)start;
  if (start[9] & 1)
    goto read;
write:
  from[i - 8 + 5] = 7;
  if (i & 8)
    s = *(global struct S *)(from + i);
read:
  sum = sum * 3 + s.a[n];
  i += 8;
  if (i < 60)
    goto write;
  *to = sum;
}
