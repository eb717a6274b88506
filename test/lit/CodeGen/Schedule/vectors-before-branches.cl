// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s

// The data of the store is moved to consecutive registers while the branch waits.
kernel void fill(global float4 *p, int n) {
  const int i = get_global_id(0);
  if (i < n)
    p[i] = (float4)(1, 2, 3, 4);
}
// CHECK: cmps.s.lt p0.x
// CHECK: mov.f32f32 {{.*}}, (4.0);
// CHECK: br !p0.x
// CHECK-NOT: mov.
// CHECK: stg.a.f32
