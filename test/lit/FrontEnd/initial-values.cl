// The constant part of an array's initial value is copied from constant memory.
// RUN: front-end %s | FileCheck %s
// CHECK: @constinit = private addrspace(2) constant [8 x i32]
// CHECK: call void @llvm.memcpy.p0i8.p2i8.i32(
kernel void initialise(global int *out, int n) {
  struct { int values[8], last; } s = {{1, 2, 3, 4, 5, 6, 7, 8}, n};
  out[0] = s.values[n];
}
