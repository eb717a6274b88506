// Multiplies a vector by two 4 x 4 matrices: one for
// all work-items, and one for each quarter of a group.
// RUN: %program %s %t | FileCheck %s

// CHECK:      dst[0] = 19440
// CHECK-NEXT: dst[1] = 31200
// CHECK-NEXT: dst[63] = 5.23008e+06
// CHECK-NEXT: dst[64] = 6.82392e+06
// CHECK-NEXT: dst[127] = 4.55117e+06

kernel __attribute__((reqd_work_group_size(64, 1, 1)))
void rows(global float *src, global float *dst, float scale) {
  int i = get_group_id(0) * 64 + get_local_id(0), from = i / 16 * 16;
  float v[4], w[4];
  for (int r = 0; r < 4; ++r)
    v[r] = src[(i + r) & 127];
  for (int r = 0; r < 4; ++r) {
    w[r] = 0;
    for (int c = 0; c < 4; ++c)
      w[r] += src[4 * r + c] * v[c];
  }
  float sum = 0;
  for (int r = 0; r < 4; ++r)
    for (int c = 0; c < 4; ++c)
      sum += src[from + 4 * r + c] * w[c] * scale;
  dst[i] = sum;
}
