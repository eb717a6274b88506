// RUN: kclc --link --chip=0x44021400 -O2 --print=report %s | FileCheck %s

kernel void saxpy(global float4 *y, global const float4 *x, float4 a, int n,
                  int m) {
  const int i = get_global_id(0);
  if (i >= m && i < n)
    y[i] += a * x[i];
}

// The branch reads both conditions itself, and the addresses are computed while
// it waits for them.
// CHECK: cmps.s.ge p0.x
// CHECK: cmps.s.lt p0.y
// CHECK: shl.b
// CHECK: add.u
// CHECK: add.u
// CHECK: brao !p0.{{[xy]}}, !p0.{{[xy]}},
// Both loads go out before anything waits, and one instruction serves a vector.
// CHECK: ldg.u32 [[X:r.*]], g[{{.*}}], 4;
// CHECK-NOT: (sy)
// CHECK: ldg.u32 [[Y:r.*]], g[{{.*}}], 4;
// CHECK: (sy)(ss)(rpt3)mad.f32
