// Counters that go on through many loops pass a phi behind each. Without it,
// the strength reduction of loops takes seconds for 32 of them.
// RUN: kclc --link --print=nothing '--link-options=-llvm -print-after=kgpu-counter-chains' %s 2>&1 | FileCheck %s
// The code generator finds none of them.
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
