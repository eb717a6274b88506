// RUN: kclc --link --chip=0x44021400 -O2 --print=report %s | FileCheck %s

// Markers that define the input registers of a wave
// occupy none of the idle cycles before the first branch.
kernel void sums(global uint *p, uint n) {
  const uint i = get_global_id(0);
  if (i < n) {
    const uint a = i * i + 3, b = (i ^ 5) - n, c = (i >> 3) | 7;
    p[a] = b;
    p[b] = c;
    p[c] = a;
  }
}
// CHECK: cmps.u.lt p0.x
// CHECK: shrg.b32
// CHECK: br !p0.x
