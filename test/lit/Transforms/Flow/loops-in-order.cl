// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s

// Blocks are in the order of execution, so that no jump is needed around a loop.
kernel void wings(global float *out, local float *near, global const float *in,
                  int n) {
  const int id = get_local_id(0), size = get_local_size(0);
  for (int i = 0; i <= n / size; ++i) {
    const int k = i * size + id;
    if (k > n)
      continue;
    near[n - k] = in[k];
  }
  for (int i = 0; i <= n / size; ++i) {
    const int k = i * size + size - id;
    if (k > n)
      continue;
    near[n + k] = in[k];
  }
  barrier(CLK_LOCAL_MEM_FENCE);
  out[id] = near[id + 1];
}
// CHECK-NOT: jump #
// CHECK: br {{.*}}, #-
// CHECK-NOT: jump #
// CHECK: br {{.*}}, #-
// CHECK-NOT: jump #
// CHECK: end;
