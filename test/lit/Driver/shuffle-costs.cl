// Sources that were compiled with different costs can be linked.
// RUN: kclc -kstr-if-conversion-shufflevector-cost=5 -DNAME=a --output=%t.a %s
// RUN: kclc -kstr-if-conversion-shufflevector-cost=6 -DNAME=b --output=%t.b %s
// RUN: kclc -DNAME=c --output=%t.c %s
// RUN: kclc --link --print=log %t.a %t.b %t.c 2>&1 | FileCheck %s
// RUN: kclc --link --print=log '--link-options= -run-prelink-opt-pass' %t.b %t.a 2>&1 | FileCheck %s
// CHECK: Pass

kernel void NAME(global float *p) { p[0] = 1; }
