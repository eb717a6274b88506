// Inline assembly gets the constants of "c" operands in constant registers, even small ones.
// RUN: kclc --link --chip=k720v1 -O2 --print=report %s | FileCheck %s

// CHECK: == Disassembled machine code ==
// CHECK-DAG: add.s {{r[0-9]+.[wxyz]}}, {{r[0-9]+.[wxyz]}}, c{{[0-9]+}}
// CHECK-DAG: sub.s {{r[0-9]+.[wxyz]}}, {{r[0-9]+.[wxyz]}}, c{{[0-9]+}}
// CHECK: end;
kernel void k(global int *p) {
  const int i = get_global_id(0);
  int sum, rest;
  __asm__("add.s %0, %1, %2;(rpt5)nop" : "=r"(sum) : "r"(i), "c"(123456));
  __asm__("sub.s %0, %1, %2;(rpt5)nop" : "=r"(rest) : "r"(i), "c"(7));
  p[i] = sum ^ rest;
}
