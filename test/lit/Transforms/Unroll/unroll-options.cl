// How often loops are copied, as options ask for it.
// RUN: kclc -O3 --print=ir %s | FileCheck %s --check-prefix=PLAIN
// RUN: kclc -O3 -kstr-unroll-count=3 --print=ir %s | FileCheck %s --check-prefix=COUNT
// RUN: kclc -O3 -kstr-unroll-threshold=20000 --print=ir %s | FileCheck %s --check-prefix=THRESHOLD
// RUN: kclc -O3 -kstr-unroll-threshold=0 --print=ir %s | FileCheck %s --check-prefix=NONE

#define SUM(I) p[I] ^ p[I + 1] ^ p[I + 2] ^ p[I + 3] ^ p[I + 4] ^ p[I + 5]

kernel void nine(global int *p) {
  for (int i = 0; i < 9; ++i)
    p[i + 100] = SUM(i);
}
// PLAIN-LABEL: @nine
// PLAIN-COUNT-9: store i32
// PLAIN-NOT: store i32
// COUNT-LABEL: @nine
// COUNT-COUNT-3: store i32
// COUNT-NOT: store i32
// NONE-LABEL: @nine
// NONE: store i32
// NONE-NOT: store i32

kernel void sixty(global int *p) {
  for (int i = 0; i < 60; ++i)
    p[i + 100] = SUM(i);
}
// PLAIN-LABEL: @sixty
// PLAIN-COUNT-4: store i32
// PLAIN-NOT: store i32
// COUNT-LABEL: @sixty
// COUNT-COUNT-3: store i32
// COUNT-NOT: store i32
// THRESHOLD-LABEL: @sixty
// THRESHOLD-COUNT-60: store i32
// THRESHOLD-NOT: store i32
// NONE-LABEL: @sixty
// NONE: store i32
// NONE-NOT: store i32

kernel void pragma(global int *p) {
#pragma unroll 2
  for (int i = 0; i < 60; ++i)
    p[i + 100] = SUM(i);
}
// PLAIN-LABEL: @pragma
// THRESHOLD-LABEL: @pragma
// NONE-LABEL: @pragma
// COUNT-LABEL: @pragma
// COUNT-COUNT-2: store i32
// COUNT-NOT: store i32
