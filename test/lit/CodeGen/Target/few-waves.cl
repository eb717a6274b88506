// A kernel that limits its waves gets so many registers that no more of them fit. With 6, there is
// room for 16 waves, and with 7 for 12.
// RUN: kclc --chip=k720v1 --link --print=report -cl-std=CL2.0 -DWAVES=12 %s | FileCheck %s
// RUN: kclc --chip=k720v1 --link --print=report -cl-std=CL2.0 -DWAVES=14 %s | FileCheck %s
// CHECK: "Max Concurrent Subgroups": "12"

#pragma OPENCL EXTENSION cl_kstr_subgroup_constant_load : enable
kernel __attribute__((kstr_max_concurrent_subgroups(WAVES)))
void twice(global int *p) {
  p[get_global_id(0)] *= 2;
}
