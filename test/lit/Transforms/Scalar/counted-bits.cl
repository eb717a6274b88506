// Programs that count bits in steps mean one instruction.
// RUN: kclc %s --print=ir | FileCheck %s

// CHECK-LABEL: @count(
// CHECK: call i32 @llvm.ctpop.i32(
// CHECK-NOT: mul
kernel void count(global uint *p) {
  uint x = p[get_global_id(0)];
  x = x - ((x >> 1) & 0x55555555u);
  x = (x & 0x33333333u) + ((x >> 2) & 0x33333333u);
  x = (x + (x >> 4)) & 0x0f0f0f0fu;
  p[get_global_id(0)] = (x * 0x01010101u) >> 24;
}
