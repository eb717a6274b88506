// RUN: kclc --link --chip=0x44021400 -O1 --print=report %s | FileCheck %s

// A divisor that all iterations share is converted and inverted once.
kernel void divide(global uint *to, global const uint *from, uint n,
                   global const uint *by) {
  const uint divisor = by[get_global_id(0)];
  for (uint i = 0; i < n; ++i)
    to[i] = from[i] / divisor;
}
// CHECK: rcp
// CHECK: ldg
// CHECK-NOT: rcp
// CHECK: br {{.*}}, #-
