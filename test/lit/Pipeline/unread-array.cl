// An array that a kernel only reads to update it disappears: each of its stores
// is dead once those after it are gone.
// RUN: kclc --print ir %s | FileCheck %s

// CHECK-LABEL: @unread(
// CHECK-NOT: alloca
// CHECK: ret void
kernel void unread(global int *to, uint i) {
  int t[40];
  t[to[i] % 40u] = i;
  t[to[i + 1] % 40u] += 7;
  t[to[i + 2] % 40u] += to[0];
  to[0] = i;
}
