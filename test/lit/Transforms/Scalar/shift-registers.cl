// The steps of a checksum become a table, which two loops share, but not those with a value that is stored between them.
// RUN: kclc --chip=0x44021400 --print=ir %s | FileCheck %s
// CHECK: = internal {{.*}} constant [256 x i32] [i32 0, i32 1996959894,
// CHECK-NOT: [256 x i32]

// CHECK-LABEL: @check(
// CHECK: load i32, i32 addrspace(2)*
// CHECK-NOT: select
// CHECK: ret
kernel void check(global uint *x, uint n) {
  uint a = x[0], b = x[1];
  for (uint i = 0; i < n; ++i) {
    a ^= x[i];
    for (int k = 0; k < 8; ++k)
      a = a & 1 ? a >> 1 ^ 0xedb88320 : a >> 1;
  }
  for (uint i = 0; i < n; ++i) {
    b ^= x[i];
    for (int k = 0; k < 8; ++k)
      b = b >> 1 ^ (0xedb88320 & -(b & 1));
  }
  x[0] = a + b;
}

// CHECK-LABEL: @each(
// CHECK-NOT: i32 addrspace(2)*
// CHECK: ret
kernel void each(global uint *x) {
  uint a = x[0];
  for (int k = 0; k < 8; ++k)
    x[k] = a = a & 1 ? a >> 1 ^ 0xedb88320 : a >> 1;
}
