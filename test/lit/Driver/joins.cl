// Statistics of PHIs and critical edges, which decide about early PHI elimination.
// RUN: kclc --link --link-options="-llvm -kgpu-verbose-prera-ssa-destruction" %s 2>&1 | FileCheck %s
// RUN: kclc --link --link-options="-llvm -kgpu-verbose-prera-ssa-destruction -kgpu-force-prera-ssa-destruction" %s 2>&1 \
// RUN:   | FileCheck %s --check-prefix=FORCED

// CHECK: Module: '{{.*}}' CriticalEdgePHIAccessCount: 
// CHECK-SAME: CriticalEdgeCount: 4 NonCriticalEdgeCount: 0 PHI CE Rate: 100.00% CE Rate: 100.00%
// CHECK-SAME: HasLimitation: 0 HasPHIOutput: 0 Enable Pre-RA SSA Destrcution
// FORCED: Module: '{{.*}}' Enable Pre-RA SSA Destrcution (Forced)
kernel void f(global int *p, int n) {
  int x = 0;
#pragma unroll 1
  for (int i = 0; i < n; ++i)
    x = x * 3 + p[i];
  p[0] = x;
}
