// Loops that end when their pointer lies in front of the array.
struct Triple {
  int a[3];
};
kernel void down_to_start(global int *out, int n) {
  const int id = get_local_id(0);
  local struct Triple shared[8];
  struct Triple own[8];
  for (int i = 0; i < 3; ++i)
    shared[id].a[i] = id * id + i;
  barrier(CLK_LOCAL_MEM_FENCE);
  for (int i = 0; i <= n; ++i)
    own[i].a[id % 3] = shared[i].a[id % 3] + id;
  int sum = 0;
#pragma unroll 1
  for (local struct Triple *t = shared + n; t >= shared; --t)
    sum = 3 * sum + t->a[id % 3];
#pragma unroll 1
  for (struct Triple *t = own + n; t >= own; --t)
    sum = 3 * sum + t->a[id % 3];
  out[id] = sum;
}
