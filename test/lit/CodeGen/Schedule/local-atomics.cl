// RUN: kclc --link --chip=0x44021400 -O2 --print=report %s | FileCheck %s

// Two loads of global memory are issued together, although
// an atomic operation on local memory is between them.
kernel void count(global const uint *from, local uint *bins) {
  const uint i = get_global_id(0);
  atomic_inc(bins + from[i]);
  atomic_inc(bins + from[i + 100]);
}
// CHECK: ldg.a.u32
// CHECK-NOT: atomic.inc
// CHECK: ldg.a.u32
// CHECK: atomic.inc
// CHECK: atomic.inc
