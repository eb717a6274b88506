// RUN: kclc --link --chip=0x44021400 -O2 --print=report %s | FileCheck %s

// The address and the data of the store are copied to registers while the branch waits. Its
// condition doesn't wait for the position of the work-item.
kernel void first(local uint *p, uint a) {
  if (get_local_id(0) == 0)
    *p = a;
}
// CHECK: cmps.s.eq p0.x
// CHECK: (rpt1)mov.{{.*}}, (r)c20.x;
// CHECK: br !p0.x
// CHECK: stl.u32
