// Packs colours of five, six and five bits into a word, and unpacks them reordered.
// RUN: %program %s %t | FileCheck %s

// CHECK:      dst[0] = 3072
// CHECK-NEXT: dst[1] = 526360
// CHECK-NEXT: dst[63] = 1.67741e+07
// CHECK-NEXT: dst[64] = 3072
// CHECK-NEXT: dst[127] = 1.67741e+07

kernel __attribute__((reqd_work_group_size(64, 1, 1)))
void packing(global float *src, global float *dst, float scale) {
  int i = get_group_id(0) * 64 + get_local_id(0);
  uint red = (uint)src[i] & 31, green = (uint)src[i ^ 3] & 63, blue = (uint)(src[i] * scale) & 31;
  ushort word = red << 11 | green << 5 | blue;
  uchar4 bytes = (uchar4)(word & 31, word >> 5 & 63, word >> 11, 255);
  bytes.xyz = (uchar3)(bytes.x << 3 | bytes.x >> 2, bytes.y << 2 | bytes.y >> 4, bytes.z << 3 | bytes.z >> 2);
  uint all = as_uint(bytes) & 0xFFFFFF;
  dst[i] = all;
}
