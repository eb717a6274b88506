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

// Nothing lies between these two, nor between the low words of these numbers.
kernel void add(volatile global uint4 *v, volatile global ulong *w,
                global uint4 *out) {
  const uint4 a = *v, b = *v;
  const ulong c = *w, d = *w;
  *out = a + b + (uint)(c * d);
}
// CHECK-COUNT-2: ldg.{{.*}}, 4;
// CHECK-COUNT-2: ldg.{{.*}}, 1;

// Neighbours stay two accesses.
kernel void apart(volatile global uint *v, global uint *out) {
  out[0] = v[0] + v[1];
}
// CHECK: ldg.{{.*}}, 1;
// CHECK: ldg.{{.*}}, 1;

// Nor are halves of two accesses one.
kernel void halves(volatile global ulong *w, global uint *out) {
  const uint low = *w;
  out[0] = low + (uint)(*w >> 32);
}
// CHECK-COUNT-2: ldg.{{.*}}, 1;
