// Errors in inline assembly are reported when linking. They refer to the line of the source, in the
// module and file that contain it.
// RUN: split-file %s %t && cd %t
// RUN: not kclc --link --print=log -I headers --header given.h=text.h first.cl second.cl 2>&1 | FileCheck %s

//--- first.cl
#include "given.h"
#include "found.h"
#define ADD(what) "add.s %0, " what
#define WRONG "foo %0"
kernel void several_lines(global int *p) {
  __asm__("nop;nop\n\t"
          "nop;"
          ADD("%1") : "=r"(*p) : "r"(1));
}
kernel void macro(global int *p) {
  __asm__(
      WRONG : "=r"(*p));
}
kernel void others(global int *p) {
  p[0] = given();
  p[1] = found();
}
// CHECK-DAG: {{^}}first.cl:8:11: error: <INLINE_ASSEMBLY>:4 error IncorrectOperandCount
// CHECK-DAG: {{^}}first.cl:12:7: error: <INLINE_ASSEMBLY>:1 error

//--- text.h
int given() {
  int x;
  __asm__("given %0" : "=r"(x));
  return x;
}
// CHECK-DAG: {{given.h}}:3:12: error: <INLINE_ASSEMBLY>:1 error

//--- headers/found.h
#line 40 "generated.txt"
int found() { int x; __asm__("found %0" : "=r"(x)); return x; }
// CHECK-DAG: {{^}}generated.txt:40:31: error: <INLINE_ASSEMBLY>:1 error

//--- second.cl
kernel void second(global int *p) { __asm__("second %0" : "=r"(*p)); }
// CHECK-DAG: {{^}}second.cl:1:46: error: <INLINE_ASSEMBLY>:1 error
