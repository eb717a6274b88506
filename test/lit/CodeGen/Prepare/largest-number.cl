// A maximum that starts with a constant takes one instruction per element, since the value selected
// on a failed comparison is never a NaN. The first element may be one.
// RUN: kclc --print=report %s | FileCheck %s
#define LARGEST(NAME, FIRST) \
  kernel void NAME(global const float *p, global float *to) { \
    float largest = FIRST; \
    for (int i = 1; i < 5; i++) \
      if (p[i] > largest) \
        largest = p[i]; \
    to[get_global_id(0)] = largest; \
  }
// CHECK: Disassembled machine code
// CHECK-NOT: cmps.f
// CHECK-COUNT-4: max.f
// CHECK-NOT: cmps.f
// CHECK: end;
LARGEST(of_constant, -1)
// CHECK-NOT: max.f
// CHECK: cmps.f
LARGEST(of_first, p[0])
