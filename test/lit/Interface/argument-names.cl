// Arguments have the names of the source, even if these are only known from LLVM values, to which
// numbers may be added: for a structure and its copy, or for a basic block.
// RUN: kclc --print=report %s | grep '"Name": "a\|"Name": "entry' | FileCheck %s
// RUN: kclc --print=report --64 -O0 %s | grep '"Name": "a\|"Name": "entry' | FileCheck %s
// CHECK:      "Name": "a"
// CHECK-NEXT: "Name": "a1"
// CHECK-NEXT: "Name": "entry"

struct S {
  int a[3];
};
kernel void k(global int *o, struct S a, int a1, int entry) { o[0] = a.a[0] + a1 + entry; }
