// RUN: kclc --link --chip=0x44021400 -O2 --print=report %s | FileCheck %s

kernel void saxpy(global float4 *y, global const float4 *x, float4 a, int n,
                  int m) {
  const int i = get_global_id(0);
  if (i >= m && i < n)
    y[i] += a * x[i];
}

// The branch tests both conditions itself, and
// the index is computed while it waits for them.
// CHECK-DAG: shl.b
// CHECK-DAG: cmps.s.ge p0.x
// CHECK-DAG: cmps.s.lt p0.y
// CHECK: brao !p0.{{[xy]}}, !p0.{{[xy]}},
// Both vector loads are issued before the first wait.
// They add the offset to the address themselves.
// CHECK: ldg.a.f32 [[X:r.*]], g[c{{.*}} + r{{.*}}], 4;
// CHECK-NOT: (sy)
// CHECK: ldg.a.f32 [[Y:r.*]], g[c{{.*}} + r{{.*}}], 4;
// CHECK: (sy)(rpt3)mad.f32
