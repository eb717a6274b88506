// Light from two lamps on a curved surface, with highlights.
// RUN: %program %s %t | FileCheck %s

// CHECK:      dst[0] = 0.479617
// CHECK-NEXT: dst[1] = 0.487292
// CHECK-NEXT: dst[63] = 0.752239
// CHECK-NEXT: dst[64] = 0.758061
// CHECK-NEXT: dst[127] = 1.00969

float shade(float3 normal, float3 lamp, float3 eye) {
  float3 to = normalize(lamp), half_way = normalize(to + normalize(eye));
  return max(dot(normal, to), 0.0f) + native_powr(max(dot(normal, half_way), 0.0f), 20.0f);
}
kernel __attribute__((reqd_work_group_size(64, 1, 1)))
void lighting(global float *src, global float *dst, float scale) {
  int i = get_group_id(0) * 64 + get_local_id(0);
  float x = src[i] / 64 - 1, y = src[i ^ 5] / 64 - 1;
  float3 normal = normalize((float3)(x, y, 1));
  dst[i] = shade(normal, (float3)(scale, 1, 2), (float3)(0, 0, 4)) + 0.5f * shade(normal, (float3)(-1, -scale, 1), (float3)(0, 0, 4));
}
