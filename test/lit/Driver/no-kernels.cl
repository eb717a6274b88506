// A program may have no kernel, but functions that need a stack.
// RUN: kclc --link --print=report %s | FileCheck %s
// RUN: kclc --link --link-options=-cl-opt-disable --print=report %s | FileCheck %s
// CHECK: "Number of kernels": "0"
int sum(int x) {
  int a[20];
  for (int i = 0; i < 20; ++i)
    a[i] = i * x;
  return a[x] + a[x / 2];
}
int unused(int x) { return sum(x) + 1; }
