// A program may have no kernel.
// RUN: kclc --link --print=report %s | FileCheck %s
// CHECK: "Number of kernels": "0"
int unused(int x) { return x; }
