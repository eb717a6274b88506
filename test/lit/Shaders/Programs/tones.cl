// A film curve for three colours, then their luminance.
// RUN: %program %s %t | FileCheck %s

// CHECK:      dst[0] = 0.119737
// CHECK-NEXT: dst[1] = 0.0530615
// CHECK-NEXT: dst[63] = 0.940361
// CHECK-NEXT: dst[64] = 0.943502
// CHECK-NEXT: dst[127] = 0.978378

float3 curve(float3 x) { return x * (2.51f * x + 0.03f) / (x * (2.43f * x + 0.59f) + 0.14f); }
kernel __attribute__((reqd_work_group_size(64, 1, 1)))
void tones(global float *src, global float *dst, float scale) {
  int i = get_group_id(0) * 64 + get_local_id(0);
  float3 colour = (float3)(src[i], src[i ^ 1], src[i ^ 2]) * scale / 128;
  colour = native_powr(clamp(curve(colour), 0.0f, 1.0f), (float3)(0.45f));
  dst[i] = dot(colour, (float3)(0.2126f, 0.7152f, 0.0722f));
}
