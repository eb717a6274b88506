// RUN: kclc --link --print=report -cl-std=CL2.0 %s | FileCheck %s

// The elected lane executes the conditional block directly, without a flag or another branch.
#pragma OPENCL EXTENSION cl_khr_subgroup_ballot : enable
kernel void elected(global int *out) {
  if (sub_group_elect())
    atomic_inc(out);
}
// CHECK: getone #
// CHECK-NOT: {{ br }}
// CHECK: atomic.
