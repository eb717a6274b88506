// Small private arrays become tables, vectors or packed words, depending on their accesses.
// RUN: kclc --print ir %s | FileCheck %s

// CHECK-LABEL: @numbers(
// CHECK-NOT: alloca
// CHECK: load i32, i32 addrspace(2)*
kernel void numbers(global int *to, uint i) {
  int t[9] = {7, 9, 4, 1, 8, 5, 2, 6, 3};
  to[0] = t[i % 9];
}

#define ROW(N) t[N] = to[N] * 3; t[N + 1] = to[i + N] + 1; \
               t[N + 2] = to[N] ^ i; t[N + 3] = i * N;

// CHECK-LABEL: @few_reads(
// CHECK-NOT: alloca
// CHECK: extractelement <16 x i32> %{{.*}}, i32 %
kernel void few_reads(global int *to, int i) {
  int t[16];
  ROW(0) ROW(4) ROW(8) ROW(12)
  to[0] = t[i & 15];
}

// CHECK-LABEL: @many_reads(
// CHECK: alloca [16 x i32]
kernel void many_reads(global int *to, int i, int n) {
  int t[16];
  ROW(0) ROW(4) ROW(8) ROW(12)
  for (int k = 0; k < n; ++k)
    to[k] = t[i * k & 15];
}

// Four counters are packed into one word if they remain below 256.
// CHECK-LABEL: @counts(
// CHECK-NOT: alloca
// CHECK: alloca [4 x i32]
// CHECK-NOT: alloca
// CHECK: shl {{.*}}i32 1, %
// CHECK: ret
kernel void counts(global int *to, global const uchar *from, int n) {
  int few[4] = {0}, many[4] = {0};
  for (int k = 0; k < 50; ++k)
    ++few[from[k] & 3];
  for (int k = 0; k < n; ++k)
    ++many[from[k] & 3];
  for (int k = 0; k < 4; ++k)
    to[k] = few[k] * many[k];
}
