// RUN: kclc --link --chip=0x44021400 -O2 --print=report %s | FileCheck %s

// The condition of the last branch is hoisted, so that it is available where the paths join.
kernel void paths(global int *p, int n) {
  const int i = get_global_id(0);
  if (p[i] > 5) {
    if (p[i + 9] & 1)
      p[i] = 0;
    else
      p[i + 9] = 4;
  }
  if (i * 3 < n)
    p[i + 64] = 0;
}
// CHECK-DAG: cmps.s.lt p0.[[LAST:[xyzw]]], {{r.*}}, c20.y
// CHECK-DAG: cmps.s.gt p0
// CHECK: and.b (sat)p0
// CHECK: (jp)br !p0.[[LAST]]
