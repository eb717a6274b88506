// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s
// RUN: kclc --link --chip=0x44021400 --print=report %s \
// RUN:   --link-options="-llvm -global-tex-hoist=0" | FileCheck %s --check-prefix=OFF

// The pixel is under way while the border is looked for.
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

// Who asks memory first whether there is something to do may save the read.
kernel void masked(write_only image2d_t to, read_only image2d_t from,
                   global int *mask) {
  const int2 at = (int2)(get_global_id(0), get_global_id(1));
  if (mask[at.x])
    write_imagef(to, at, read_imagef(from, at));
}
// CHECK: ldg.
// CHECK: {{ }}br {{!?}}p
// CHECK: {{ }}isam.

// Reads on both sides of a branch that leads to the second one in any case
// share a wait.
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
