// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s
// RUN: kclc --link --chip=0x44021400 --print=report %s \
// RUN:   --link-options="-llvm -global-tex-hoist=0" | FileCheck %s --check-prefix=OFF

// The fetch is hoisted above the test for the border, which hides some of its latency.
kernel void copy(write_only image2d_t to, read_only image2d_t from, int width) {
  const int2 at = (int2)(get_global_id(0), get_global_id(1));
  if (at.x < width)
    write_imagef(to, at, read_imagef(from, at));
}
// CHECK: {{ }}isam.
// CHECK: {{ }}br {{!?}}p
// CHECK: stib.
// OFF: {{ }}br {{!?}}p
// OFF: {{ }}isam.
// OFF: stib.

// Not hoisted: a branch on a value in memory may avoid the fetch.
kernel void masked(write_only image2d_t to, read_only image2d_t from,
                   global int *mask) {
  const int2 at = (int2)(get_global_id(0), get_global_id(1));
  if (mask[at.x])
    write_imagef(to, at, read_imagef(from, at));
}
// CHECK: ldg.
// CHECK: {{ }}br {{!?}}p
// CHECK: {{ }}isam.

// A fetch after a conditional block is executed in any case, so it is hoisted to the one before the
// branch, and both share a wait.
kernel void both(global float4 *out, read_only image2d_t a,
                 read_only image2d_t b, global int *count) {
  const int2 at = (int2)(get_global_id(0), get_global_id(1));
  float4 sum = read_imagef(a, at);
  if (sum.x > 0.5f)
    atomic_inc(count);
  out[at.x] = sum + read_imagef(b, at);
}
// CHECK: {{ }}isam.
// CHECK-NOT: (sy)
// CHECK: {{ }}isam.
// CHECK: {{ }}br {{!?}}p
