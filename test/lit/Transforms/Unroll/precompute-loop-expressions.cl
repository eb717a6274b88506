// With an option, divisions of an induction variable are replaced with loads from a table, unless
// the loop is fully unrolled.
// RUN: kclc -O0 --print=nothing --output=%t %s
// RUN: kclc --link --print=log '--link-options=-O2 -run-prelink-opt-pass -llvm -print-module-scope -print-after=loop-unroll -disable-pcle=0' %t 2>&1 | FileCheck %s

// CHECK: @tx = internal unnamed_addr addrspace(2) constant [150 x i32] [i32 0, i32 6, i32 10,
// CHECK: @whole(
// CHECK-NOT: br
// CHECK: ret
kernel void whole(global int *to, global const int *from) {
  int sum = 0;
  for (int i = 0; i < 100; ++i)
    sum += from[i % 5];
  to[get_global_id(0)] = sum;
}

// CHECK: @table(
// CHECK: load i32, i32 addrspace(2)*
// CHECK-NOT: {{div|rem}}
// CHECK: ret
kernel void table(global int *to, global const int *from) {
  int sum = 0;
  for (int i = 0; i < 150; ++i) {
    sum += from[i] * ((i * 7) / 3 + ((i << 2) % 5) * i);
    barrier(CLK_LOCAL_MEM_FENCE);
  }
  to[get_global_id(0)] = sum;
}
