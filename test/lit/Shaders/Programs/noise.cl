// Four octaves of smooth noise, interpolated between hashed values.
// RUN: %program %s %t | FileCheck %s

// CHECK:      dst[0] = 0.389508
// CHECK-NEXT: dst[1] = 1.3987
// CHECK-NEXT: dst[63] = 2.02117
// CHECK-NEXT: dst[64] = 2.35191
// CHECK-NEXT: dst[127] = 4.11447

float corner(uint n) {
  n = (n << 13) ^ n;
  n = n * (n * n * 15731 + 789221) + 1376312589;
  return (n & 0x7FFFFF) / 8388608.0f;
}
float smooth_noise(float x) {
  float whole = floor(x), t = x - whole;
  t = t * t * (3 - 2 * t);
  return mix(corner((uint)whole), corner((uint)whole + 1), t);
}
kernel __attribute__((reqd_work_group_size(64, 1, 1)))
void noise(global float *src, global float *dst, float scale) {
  int i = get_group_id(0) * 64 + get_local_id(0);
  float sum = 0, height = 1, x = src[i] / 8;
  for (int octave = 0; octave < 4; ++octave) {
    sum += height * smooth_noise(x);
    x *= 2;
    height /= 2;
  }
  dst[i] = sum * scale;
}
