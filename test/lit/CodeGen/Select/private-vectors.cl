// RUN: kclc --link --print nothing '--link-options= -llvm -print-after=KGPUInstructionSelector' %s 2>&1 | FileCheck %s

// If private memory interleaves the lanes of a wave, a vector
// is stored one component at a time. Each store uses only its
// own component, since the next ones may not be defined yet.
// CHECK-COUNT-4: ISTOREp %stack.0, {{[0-9]+}}, {{[^,]*}}, $hw_null0_0, $hw_null0_0, $hw_null0_0, 1,
kernel void k(global int4 *p, int n) {
  int4 a[40];
  for (int i = 0; i < 40; ++i)
    a[i] = p[i] + n;
  p[0] = a[n];
}
