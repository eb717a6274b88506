// A blur of seven elements, with the largest weights for the nearest ones.
// RUN: %program %s %t | FileCheck %s

// CHECK:      dst[0] = 0.656695
// CHECK-NEXT: dst[1] = 1.26619
// CHECK-NEXT: dst[63] = 63
// CHECK-NEXT: dst[64] = 64
// CHECK-NEXT: dst[127] = 126.343

kernel __attribute__((reqd_work_group_size(64, 1, 1)))
void blur(global float *src, global float *dst, float scale) {
  int i = get_group_id(0) * 64 + get_local_id(0);
  float sum = 0, weights = 0;
  for (int d = -3; d <= 3; ++d) {
    float weight = native_exp2(-scale * d * d / 16);
    sum += src[clamp(i + d, 0, 127)] * weight;
    weights += weight;
  }
  dst[i] = sum / weights;
}
