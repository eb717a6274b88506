// Structures that are copied to a variable and modified there, or initialised there and copied to
// memory. The variable is in local memory if there is enough space.
struct S {
  int a[8];
  short b[6];
};

kernel void changed_copies(global struct S *to, global int *sums, global const struct S *from) {
  const int i = get_global_id(0);
  struct S in = from[i], out;
  in.a[in.a[0] & 7] = 5;
  in.b[i % 5] += 3;
  sums[i] = in.a[in.a[1] & 7] + in.a[i & 7] * in.b[in.a[2] & 3];
  for (int k = 0; k < 8; ++k)
    out.a[k] = k * i;
  for (int k = 0; k < 6; ++k)
    out.b[k] = k + i;
  out.a[sums[i] & 7] = i;
  out.b[in.b[0] & 3] = -1;
  to[i] = out;
}
