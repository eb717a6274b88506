// Unrolling this sorting network creates thousands of blocks, although all branches depend on
// induction variables only. After folding them, a single block remains.
// RUN: kclc --print=ir %s | FileCheck %s
#define LOOP _Pragma("unroll") for (int i = 0; i < 64; ++i)
#define STEP(size, step)                                                       \
  LOOP if ((i ^ step) > i) {                                                   \
    const float a = v[i], b = v[i ^ step];                                     \
    if (i & size) {                                                            \
      v[i] = fmax(a, b);                                                       \
      v[i ^ step] = fmin(a, b);                                                \
    } else {                                                                   \
      v[i] = fmin(a, b);                                                       \
      v[i ^ step] = fmax(a, b);                                                \
    }                                                                          \
  }
#define FROM_1(size) STEP(size, 1)
#define FROM_2(size) STEP(size, 2) FROM_1(size)
#define FROM_4(size) STEP(size, 4) FROM_2(size)
#define FROM_8(size) STEP(size, 8) FROM_4(size)
#define FROM_16(size) STEP(size, 16) FROM_8(size)
#define FROM_32(size) STEP(size, 32) FROM_16(size)

kernel void sort(global float *p) {
  float v[64];
  LOOP v[i] = p[i];
  FROM_1(2) FROM_2(4) FROM_4(8) FROM_8(16) FROM_16(32) FROM_32(64)
  LOOP p[i] = v[i];
}
// CHECK: define {{.*}}@sort(
// CHECK-NOT: br {{label|i1}}
// CHECK: ret void
