// Arguments have the names of the source, also where debug information leaves them to
// values, which get numbers: a structure and its copy, or a block.
// RUN: kclc --print=report %s | grep '"Name": "a\|"Name": "entry' | FileCheck %s
// RUN: kclc --print=report --64 -O0 %s | grep '"Name": "a\|"Name": "entry' | FileCheck %s
// CHECK:      "Name": "a"
// CHECK-NEXT: "Name": "a1"
// CHECK-NEXT: "Name": "entry"

struct S {
  int a[3];
};
kernel void k(global int *o, struct S a, int a1, int entry) { o[0] = a.a[0] + a1 + entry; }
