// -opt-bisect-limit counts the passes that -leave-out accepts: from the compile to the
// link, and steps of passes when they run.
// RUN: kclc --chip=0x07020000 --print=report '--link-options=-llvm -opt-bisect-limit=-1 -print-after=kgpu-fuse-arithmetic -leave-out=gvn' %s 2>&1 | FileCheck %s
// RUN: kclc --chip=0x07020000 --print=report '--link-options=-llvm -opt-bisect-limit=0' %s 2>&1 | FileCheck %s --check-prefix=NONE
// RUN: not kclc --chip=0x07020000 --print=report '--link-options=-llvm -leave-out=kgpu-normalize' %s 2>&1 | FileCheck %s --check-prefix=REFUSED

// CHECK:      BISECT: running pass (1) {{[a-z-]+}} on module
// CHECK:      BISECT: running pass ({{[0-9]+}}) instcombine on module
// CHECK-NOT:  (1)
// CHECK-NOT:  gvn
// CHECK:      BISECT: running pass ([[#N:]]) kgpu-fuse-arithmetic on function (sum)
// CHECK-NEXT: IR Dump After kgpu-fuse-arithmetic
// CHECK:      BISECT: running pass ([[#N+1]]) kgpu-fold-mixed-products on function (sum)

// NONE-NOT: BISECT: running
// NONE:     BISECT: NOT running pass (1)
// NONE-NOT: BISECT: running
// NONE:     "Compilation" : "succeeded"

// REFUSED: No pass 'kgpu-normalize' can be left out

kernel void sum(global int *p, int n) {
  int i = get_global_id(0);
  p[i] = p[i] * n + i;
}
