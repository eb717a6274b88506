// A structure may be the argument of a call, and be assigned its result.
typedef struct {
  long sum;
  uint values[2];
} state;

__attribute__((noinline)) state next(state old) {
  state new;
  for (uint i = 0; i < sizeof(new); i++)
    ((uchar *)&new)[i] = 0;
  new.values[1] -= ~new.values[new.values[1]];
  if (new.values[old.values[1]])
    new.sum = 5 + old.sum;
  return new;
}

kernel void replaced_structures(global long *out, global const int *in) {
  int i = get_global_id(0);
  state s = {in[i], {0, i & 1}};
  for (int k = 0; k < 4; k++)
    s = next(s);
  out[i] = s.sum;
}
