// RUN: kclc --link --print=report -cl-std=CL2.0 %s | FileCheck %s

// Who is elected runs on: no flag and no other branch says who it was.
#pragma OPENCL EXTENSION cl_khr_subgroup_ballot : enable
kernel void elected(global int *out) {
  if (sub_group_elect())
    atomic_inc(out);
}
// CHECK: getone #
// CHECK-NOT: {{ br }}
// CHECK: atomic.
