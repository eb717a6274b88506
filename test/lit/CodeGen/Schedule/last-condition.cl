// RUN: kclc --link --chip=0x44021400 -O2 --print=report %s | FileCheck %s

// While the first branch waits, the exit condition of the loop is computed.
kernel void change(global int *p, int n) {
  for (int i = 0; i != n; ++i)
    if (p[i] == 3) {
      p[i] = i;
      p[i + n] = p[i + 2 * n];
    }
}
// CHECK: add.s [[LIMIT:r[0-9.a-z]+]], c20.y, -1;
// CHECK: cmps.s.{{eq|ne}} [[LAST:p0.[xyzw]]], {{.*}}, [[LIMIT]];
// CHECK: br {{!?p0.[xyzw]}}, #{{[0-9]}}
// CHECK: stg
// CHECK-NOT: cmps
// CHECK: br {{!?}}[[LAST]], #-
