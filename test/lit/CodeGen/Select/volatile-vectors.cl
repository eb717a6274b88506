// RUN: kclc --link --print=report %s | FileCheck %s

// One instruction reads a volatile vector, each time that the program does.
kernel void twice(volatile global uint4 *v, global uint4 *out) {
  out[0] = *v;
  out[1] = *v;
}
// CHECK: ldg.{{.*}}, 4;
// CHECK-NOT: ldg.
// CHECK: ldg.{{.*}}, 4;
// CHECK-NOT: ldg.
// CHECK: end;

// Neighbours stay two accesses.
kernel void apart(volatile global uint *v, global uint *out) {
  out[0] = v[0] + v[1];
}
// CHECK: ldg.{{.*}}, 1;
// CHECK: ldg.{{.*}}, 1;
