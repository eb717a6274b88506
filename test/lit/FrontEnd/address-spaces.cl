// The results of the conditional operator have to point to overlapping address spaces, also if they
// point to void. Clang would merge the two into a third one.
// RUN: not kclc -cl-std=CL1.2 --print log %s 2>&1 | FileCheck %s --check-prefixes=CHECK,OLD
// RUN: not kclc -cl-std=CL2.0 --print log %s 2>&1 | FileCheck %s --check-prefixes=CHECK,NEW

void f(int n, local void *l, global void *g, constant void *c, private void *p, void *any) {
  any = n ? l : g;
  // CHECK: [[#@LINE-1]]:11: error: incompatible address spaces ('__local void *' and '__global void *')
  any = n ? (const global void *)g : (local int *)l;
  // CHECK: [[#@LINE-1]]:11: error: incompatible address spaces ('const __global void *' and '__local int *')
  any = l ?: p;
  // CHECK: [[#@LINE-1]]:11: error: incompatible address spaces ('__local void *' and '__private void *')
  c = n ? any : c;
  // OLD: [[#@LINE-1]]:9: error: incompatible address spaces ('__private void *' and '__constant void *')
  // NEW: [[#@LINE-2]]:9: error: incompatible address spaces ('__generic void *' and '__constant void *')
  l = n ? l : any;
  // OLD: [[#@LINE-1]]:9: error: incompatible address spaces ('__local void *' and '__private void *')
  // NEW: [[#@LINE-2]]:5: error: assigning '__generic void *' to '__local void *' changes address space of pointer
  g = n ? g : NULL;
  l = n ? 0 : l;
  any = n ? p : any;
  // CHECK-NOT: :[[#@LINE-1]]:
  // CHECK: 5 diagnostic(s)
}
