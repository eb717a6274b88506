// Loads of the variable have to be broadcast: an error if they never have an element in common.
// RUN: not kclc --chip=d220v1 -cl-std=CL2.0 --link --print=log %s 2>&1 | FileCheck %s
// RUN: kclc --chip=d220v1 -cl-std=CL2.0 -DSHARED=2 --link --print=nothing %s
// RUN: kclc --chip=d220v1 -cl-std=CL2.0 -DSHARED=n --link --print=nothing %s
// RUN: kclc --chip=d220v1 -cl-std=CL2.0 -O0 --link --print=nothing %s
// The attribute has no effect if an argument points to local memory.
// RUN: kclc --chip=d220v1 -cl-std=CL2.0 -DPOINTER --link --print=nothing %s
#pragma OPENCL EXTENSION cl_kstr_local_memory_control : enable

kernel void exchange(global int *o, int n
#ifdef POINTER
                     , local int *p
#endif
) {
  local int m[4]
      __attribute__((kstr_local_memory_control(BROADCAST_ENABLE_FORCE)));
  int i = get_local_id(0);
  m[i & 3] = o[i];
  barrier(CLK_LOCAL_MEM_FENCE);
#ifdef SHARED
  o[i] = m[SHARED];
#endif
  o[i] += m[(i * 7) & 3];
  // CHECK: The local variable 'exchange.m' can't be broadcast: its work-items never read the same element
}
