// A long chain of conditional pointer increments remains one select for each step. An array with
// few steps is promoted to registers.
// RUN: kclc --print ir %s | FileCheck %s

#define STEP(N) if (from[N] & 1) p += 2; else ++p; sum = sum * 3 + *p;
#define STEPS(N) STEP(N) STEP(N + 1) STEP(N + 2) STEP(N + 3)

// CHECK-LABEL: @many(
// CHECK-COUNT-16: select i1
// CHECK-NOT: select i1
// CHECK: ret void
kernel void many(global int *to, global const int *from) {
  int t[64];
  for (int i = 0; i < 64; ++i)
    t[i] = from[i];
  int *p = t, sum = 0;
  STEPS(0) STEPS(4) STEPS(8) STEPS(12)
  to[0] = sum;
}

// CHECK-LABEL: @few(
// CHECK-NOT: alloca
// CHECK: ret void
kernel void few(global int *to, global const int *from) {
  int t[5] = {from[5], from[6], from[7], from[8], from[9]}, *p = t, sum = 0;
  STEP(0) STEP(1)
  to[0] = sum;
}
