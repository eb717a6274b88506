// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s

// The terms of an index are shifted, not their sum, which the access waits for.
kernel void add(global float *out, global const float *in, int width) {
  const int i = get_global_id(1) * width + get_global_id(0);
  out[i] += in[i];
}
// CHECK: shl.b
// CHECK: shl.b
// CHECK: mad.u16
// CHECK: madsh.m16
// CHECK-NOT: shl.b
// CHECK: ldg
