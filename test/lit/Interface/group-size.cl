// Work-items that wait at a barrier keep their registers, so that a group has room for as many as
// run at once. Without barriers, its other waves start when the first ones have ended.
// RUN: rm -rf %t && mkdir %t && cp %s %t/together.cl && sed 's/  barrier/  mem_fence/' %s > %t/apart.cl
// RUN: sed 's/  barrier(.*);/  __asm__ volatile("(ss)BAR;");/' %s > %t/by-hand.cl
// RUN: sed -n 's/^\/\/ INDEX: //p' %s > %t/index.json
// RUN: not run-kernels %t %t --chip=k610v1 --options=-cl-std=CL2.0 | FileCheck %s
// CHECK:      together.cl: a work-group of this kernel can have at most 256 work-items, not 1024: it has barriers
// CHECK-NEXT: by-hand.cl: a work-group of this kernel can have at most 256 work-items
// CHECK-NEXT: apart.cl: ran
// RUN: FileCheck %s --check-prefix=LAST < %t/apart.txt
// LAST: 000007fe{{$}}

// INDEX: {"kernels": [
// INDEX:  {"file": "together.cl", "kernel": "twice", "global": [1024], "local": [1024], "args": [
// INDEX:   {"kind": "buffer", "type": "int", "count": 1024, "access": "inout", "init": ["iota", 0, 1]}]},
// INDEX:  {"file": "by-hand.cl", "kernel": "twice", "global": [1024], "local": [1024], "args": [
// INDEX:   {"kind": "buffer", "type": "int", "count": 1024, "access": "inout", "init": ["iota", 0, 1]}]},
// INDEX:  {"file": "apart.cl", "kernel": "twice", "global": [1024], "local": [1024], "args": [
// INDEX:   {"kind": "buffer", "type": "int", "count": 1024, "access": "inout", "init": ["iota", 0, 1]}]}]}

#pragma OPENCL EXTENSION cl_kstr_subgroup_constant_load : enable
kernel __attribute__((kstr_max_concurrent_subgroups(4)))
void twice(global int *p) {
  int x = p[get_global_id(0)];
  barrier(CLK_GLOBAL_MEM_FENCE);
  p[get_global_id(0)] = 2 * x;
}
