// RUN: kclc --link --print=report %s | FileCheck %s

// One instruction loads a volatile vector, once for each access in the program.
kernel void twice(volatile global uint4 *v, global uint4 *out) {
  out[0] = *v;
  out[1] = *v;
}
// CHECK: ldg.{{.*}}, 4;
// CHECK-NOT: ldg.
// CHECK: ldg.{{.*}}, 4;
// CHECK-NOT: ldg.
// CHECK: end;

// Adjacent loads of the same vector aren't merged, nor are those of the same low word.
kernel void add(volatile global uint4 *v, volatile global ulong *w,
                global uint4 *out) {
  const uint4 a = *v, b = *v;
  const ulong c = *w, d = *w;
  *out = a + b + (uint)(c * d);
}
// CHECK-COUNT-2: ldg.{{.*}}, 4;
// CHECK-COUNT-2: ldg.{{.*}}, 1;

// Volatile loads of adjacent addresses aren't merged.
kernel void apart(volatile global uint *v, global uint *out) {
  out[0] = v[0] + v[1];
}
// CHECK: ldg.{{.*}}, 1;
// CHECK: ldg.{{.*}}, 1;

// Nor are those of the two halves of a value.
kernel void halves(volatile global ulong *w, global uint *out) {
  const uint low = *w;
  out[0] = low + (uint)(*w >> 32);
}
// CHECK-COUNT-2: ldg.{{.*}}, 1;
