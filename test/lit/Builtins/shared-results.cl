// Built-in functions that access no memory return the same result for the same arguments: a single
// call is sufficient, even if memory changes in between.
// RUN: kclc --print=ir %s | FileCheck %s
// CHECK-LABEL: @turn(
// CHECK: @TwoOverPi
// CHECK-NOT: @TwoOverPi
kernel void turn(global float *p, global float *q) {
  const int i = get_global_id(0);
  const float angle = p[i], x = q[i];
  p[i] = x * cos(angle);
  q[i] = cos(angle) + x;
}
