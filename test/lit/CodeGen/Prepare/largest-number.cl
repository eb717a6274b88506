// A maximum takes one instruction per element. The first element may be a NaN, which the program
// would keep, so that a maximum that starts with it needs a test after the loop.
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
// CHECK-COUNT-4: max.f
// CHECK: sel.b32
LARGEST(of_first, p[0])
