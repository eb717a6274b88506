// These chips run at most 8 waves of 64 work-items if
// the kernel uses compare-and-swap in local memory.
// RUN: not kclc --chip=k622v1 --link %s 2>&1 | FileCheck %s
// RUN: kclc --chip=k630v1 --link %s 2>&1 | FileCheck --check-prefix=LATER %s

// CHECK: Kernel 'swap' requires work-groups of 1024 work-items, but there is only room for 512
// LATER: Pass
kernel __attribute__((reqd_work_group_size(1024, 1, 1)))
void swap(global int *out) {
  local int shared[1024];
  const int l = get_local_id(0);
  shared[l] = l;
  barrier(CLK_LOCAL_MEM_FENCE);
  out[l] = atomic_cmpxchg(&shared[l ^ 1], l ^ 1, 0);
}
