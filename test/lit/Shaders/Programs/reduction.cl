// The sum and the maximum of a work-group, by a tree reduction in local memory.
// RUN: %program %s %t | FileCheck %s

// CHECK:      dst[0] = 2205
// CHECK-NEXT: dst[1] = 2206
// CHECK-NEXT: dst[63] = 2268
// CHECK-NEXT: dst[64] = 6493
// CHECK-NEXT: dst[127] = 6556

kernel __attribute__((reqd_work_group_size(64, 1, 1)))
void reduction(global float *src, global float *dst, float scale) {
  local float sums[64], most[64];
  int l = get_local_id(0), i = get_group_id(0) * 64 + l;
  sums[l] = src[i];
  most[l] = src[i] * scale;
  for (int half_way = 32; half_way; half_way /= 2) {
    barrier(CLK_LOCAL_MEM_FENCE);
    if (l < half_way) {
      sums[l] += sums[l + half_way];
      most[l] = max(most[l], most[l + half_way]);
    }
  }
  barrier(CLK_LOCAL_MEM_FENCE);
  dst[i] = sums[0] + most[0] + l;
}
