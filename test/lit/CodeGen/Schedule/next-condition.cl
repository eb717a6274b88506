// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s

// While the first branch waits for its condition, the condition of the second one is computed.
kernel void states(global int *p, int n) {
  const int i = get_global_id(0);
  const int state = p[i];
  if (state == 1)
    p[i + n] = n;
  if (state == 2)
    p[i + 2 * n] = i;
}
// CHECK: cmps.s.{{eq|ne}} [[FIRST:p0.[xyzw]]], [[STATE:r[0-9.a-z]+]], 1;
// CHECK: cmps.s.{{eq|ne}} [[SECOND:p0.[xyzw]]], [[STATE]], 2;
// CHECK: br {{!?}}[[FIRST]],
// CHECK: br {{!?}}[[SECOND]],
