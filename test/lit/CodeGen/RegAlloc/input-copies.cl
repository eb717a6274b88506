// The accumulators need so many registers that the IDs are copied from theirs. A single
// instruction copies both.
// RUN: kclc --link --print code %s | FileCheck %s
// CHECK: 0 (sy)(rpt1)mov.f32f32 r{{[0-9]+}}.x, (r)r0.x;

kernel __attribute__((reqd_work_group_size(32, 32, 1)))
void f(global float4 *p, int n) {
  local float4 t[1024];
  int x = get_local_id(0), y = get_local_id(1);
  float4 a = 0, b = 1, c = 2, d = 3;
  for (int i = 0; i < n; ++i) {
    t[x * 32 + y] = p[i * n + x];
    barrier(CLK_LOCAL_MEM_FENCE);
    a += t[x] * t[i];
    b = b * t[y] + a;
    c = c * a + t[i + 1];
    d = d * b + t[i + 2];
    barrier(CLK_LOCAL_MEM_FENCE);
  }
  p[x + 32 * y] = a + b * c - d;
}
