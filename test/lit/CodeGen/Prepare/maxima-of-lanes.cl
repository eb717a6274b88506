// The GPU's maximum of two denormal numbers may be the wrong one. Lanes that only exchange
// intermediate maxima can ignore that: a single addition after the last one flushes it.
// RUN: kclc --link --print=report -cl-std=CL2.0 %s | FileCheck %s

// CHECK-LABEL: Disassembled machine code
// CHECK: shfl.xor{{.*}}, 1;
// CHECK-NOT: (neg)(0.0)
// CHECK: shfl.xor{{.*}}, 16;
// CHECK: add.f {{.*}}, (neg)(0.0);
// CHECK-NOT: (neg)(0.0)
// CHECK: end;
kernel void largest(global float *out, global const float *in) {
  const int i = get_global_id(0);
  float most = in[i];
  for (uint step = 1; step < 32; step <<= 1)
    most = fmax(most, sub_group_shuffle_xor(most, step));
  out[i] = most;
  // The addition of the reduction flushes its operands itself.
  out[i + 64] = sub_group_reduce_add(fmax(in[i], in[i + 1]));
}
