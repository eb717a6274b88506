// Casts between address spaces that have no
// addresses in common, and structures with pointers.
constant int table[4] = {3, 1, 4, 1};

struct place {
  global int *where;
  size_t index;
};

int first(global const int *p) { return *p; }
void put(struct place p, int value) { p.where[p.index] = value; }

kernel void pointer_casts(global int *out, global int *in) {
  local int shared[2];
  shared[in[1]] = 5;
  generic int *any = shared;
  constant int *fixed = (constant int *)in;
  out[0] = ((local int *)any)[1];
  out[1] = (local int *)in == 0;
  out[2] = fixed[3];
  out[3] = first((global const int *)(table + in[2]));
  put((struct place){(global int *)fixed, 4}, 9);
  out[4] = in[4];
  constant char *const names[3] = {"one", "two", "six"};
  out[7] = names[in[2]][in[1]];
  // A vector of constant expressions that only the linker can evaluate.
  out[5] = (uintptr_t)(shared + 1) > 3;
  out[6] = (ulong)(uintptr_t)(shared + 1) - (ulong)(uintptr_t)shared;
}
