// Unroll factors and limits that options set.
// RUN: kclc -O3 --print=ir %s | FileCheck %s --check-prefix=PLAIN
// RUN: kclc -O3 -kstr-unroll-count=3 --print=ir %s | FileCheck %s --check-prefix=COUNT
// RUN: kclc -O3 -kstr-unroll-threshold=20000 --print=ir %s | FileCheck %s --check-prefix=THRESHOLD
// RUN: kclc -O3 -kstr-unroll-threshold=0 --print=ir %s | FileCheck %s --check-prefixes=NONE,FEW
// RUN: kclc -O3 -kstr-unroll-threshold=10 --print=ir %s | FileCheck %s --check-prefixes=NONE,FEW
// RUN: kclc -O3 '--link-options= -llvm -unroll-threshold=10' --print=ir %s | FileCheck %s --check-prefixes=NONE,FEW
// RUN: kclc -O3 -kstr-unroll-threshold=0 -kstr-pragma-unroll-threshold=20 --print=ir %s | FileCheck %s --check-prefixes=NONE,NEVER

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

// Loops with a pragma have a separate limit, if that is higher.
kernel void pragma(global int *p) {
#pragma unroll 2
  for (int i = 0; i < 60; ++i)
    p[i + 100] = SUM(i);
}
// PLAIN-LABEL: @pragma
// THRESHOLD-LABEL: @pragma
// COUNT-LABEL: @pragma
// COUNT-COUNT-2: store i32
// COUNT-NOT: store i32
// FEW-LABEL: @pragma
// FEW-COUNT-2: store i32
// FEW-NOT: store i32
// NEVER-LABEL: @pragma
// NEVER-COUNT-1: store i32
// NEVER-NOT: store i32

kernel void pragma_for_all(global int *p) {
#pragma unroll
  for (int i = 0; i < 9; ++i)
    p[i + 100] = SUM(i);
}
// COUNT-LABEL: @pragma_for_all
// FEW-LABEL: @pragma_for_all
// FEW-COUNT-9: store i32
// FEW-NOT: store i32
// NEVER-LABEL: @pragma_for_all
// NEVER-COUNT-1: store i32
// NEVER-NOT: store i32

// The trip count isn't known at compile time.
kernel void pragma_for_some(global int *p, int n) {
#pragma unroll
  for (int i = 0; i < n; ++i)
    p[i + 100] = SUM(i);
}
// FEW-LABEL: @pragma_for_some
// FEW-COUNT-5: store i32
// FEW-NOT: store i32
// NEVER-LABEL: @pragma_for_some
// NEVER-COUNT-1: store i32
// NEVER-NOT: store i32

kernel void some(global float *p, int n) {
  float sum = 0;
  for (int i = 0; i < n; ++i)
    sum += native_rsqrt(p[i]);
  *p = sum;
}
// PLAIN-LABEL: @some
// PLAIN-COUNT-5: @llvm.kgpu.rsq
// NONE-LABEL: @some
// NONE-COUNT-1: @llvm.kgpu.rsq
// NONE-NOT: @llvm.kgpu.rsq
// NONE: ret void
