// An induction variable that continues in many consecutive loops gets a PHI after each of them.
// Without that, loop strength reduction takes seconds for 32 loops.
// RUN: kclc --link --print=nothing '--link-options=-llvm -print-after=kgpu-scev-cuts' %s 2>&1 | FileCheck %s
// These PHIs are removed before instruction selection.
// RUN: kclc --link --print=nothing '--link-options=-llvm -print-isel-input' %s 2>&1 | FileCheck %s --check-prefix=LATER

#define WORDS(NAME, COUNT)                                                     \
  kernel void NAME(global uint *out, global const uchar *text) {               \
    uint at = out[0];                                                          \
    _Pragma("unroll") for (uint k = 0; k < COUNT; ++k) {                       \
      while (text[at] != ' ')                                                  \
        ++at;                                                                  \
      at += out[1];                                                            \
    }                                                                          \
    out[2] = at;                                                               \
  }

// CHECK-LABEL: define {{.*}}@many(
// CHECK-COUNT-16: phi i32 [ %{{[^,]*}}, %{{[^,]*}} ]{{$}}
// LATER-LABEL: define {{.*}}@many(
// LATER-NOT:   phi i32 [ %{{[^,]*}}, %{{[^,]*}} ]{{$}}
WORDS(many, 16)

// CHECK-LABEL: define {{.*}}@few(
// CHECK-NOT:   phi i32 [ %{{[^,]*}}, %{{[^,]*}} ]{{$}}
WORDS(few, 4)

// Here, each row begins where the previous one ends. The start of a row is never expanded to the
// sum of all previous lengths.
// CHECK-LABEL: define {{.*}}@rows(
// CHECK:       or i32 [[SUM:%[^ ]+]], [[SUM]]
kernel void rows(global uint *out, global const uint *length, global const uint *data) {
  uint start = out[0];
#pragma unroll
  for (uint k = 0; k < 64; ++k) {
    uint sum = 0;
    for (uint i = 0; i < length[k]; ++i)
      sum += data[start + i];
    out[k] = sum;
    start += length[k];
  }
}
