// Replaces all small private arrays, as an option requests.
// RUN: kclc -O0 --print=nothing --output=%t %s
// RUN: kclc --link --print=log '--link-options=-O2 -run-prelink-opt-pass -llvm -print-after=dse -disable-arraytovectorrepl=false' %t 2>&1 | FileCheck %s

// CHECK-LABEL: @constants(
// CHECK-NOT: alloca
// CHECK: load i32, i32 addrspace(2)*
// CHECK: ret
kernel void constants(global int *to, int i) {
  int t[4];
  t[0] = 7; t[1] = 9; t[2] = 4; t[3] = 1;
  to[0] = t[i];
}

// CHECK-LABEL: @chosen(
// CHECK-NOT: alloca
// CHECK: extractelement <4 x i32> %{{.*}}, i32 %
// CHECK: ret
kernel void chosen(global int *to, int i) {
  int t[4];
  t[0] = 7; t[1] = i; t[2] = 4; t[i] = 1;
  to[0] = t[to[1]];
}

// CHECK-LABEL: @copied(
// CHECK-NOT: alloca
// CHECK-NOT: memcpy
// CHECK: ret
kernel void copied(global int *to, global const int *from, int i) {
  int t[20];
  for (int k = 0; k < 20; ++k)
    t[k] = from[k + 5];
  to[0] = t[i];
}

// CHECK-LABEL: @component(
// CHECK-NOT: alloca
// CHECK: extractelement <4 x float> %{{.*}}, i32 %
// CHECK: ret
kernel void component(global float4 *to, int i) {
  float4 v = to[1] * 3;
  to->x = ((float *)&v)[i];
}

// CHECK-LABEL: @pairs(
// CHECK-NOT: alloca
// CHECK: extractelement <4 x i32> %{{.*}}, i32 %
// CHECK: extractelement <4 x i32> %{{.*}}, i32 %
// CHECK: ret
kernel void pairs(global int2 *to, int i) {
  int2 g[4] = {to[1], to[2] + i, to[3], to[4]};
  to[0] = g[i];
}
