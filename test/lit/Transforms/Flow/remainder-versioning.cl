// Remainders that wrap an index around a border share a branch, and divide only if the index is far from the border.
// RUN: kclc --chip=0x44021400 --print=ir %s | FileCheck %s

// CHECK-LABEL: @neighbours(
// CHECK: br i1
// CHECK-NOT: br i1
// CHECK: srem
// CHECK: srem
// CHECK-NOT: br i1
// CHECK: ret
kernel void neighbours(global float *out, global const float *in, int n) {
  int i = get_global_id(0);
  out[i] = in[(i - 1 + n) % n] + in[(i + 1) % n];
}

// Products are probably larger than the divisor.
// CHECK-LABEL: @random(
// CHECK-NOT: br
// CHECK: ret
kernel void random(global uint *out, uint n) {
  uint i = get_global_id(0);
  out[i] = (out[i] * 13 + 7) % n;
}

// The second divisor is only known after the barrier, but doesn't depend on it.
// CHECK-LABEL: @after_barrier(
// CHECK: br i1
// CHECK: urem
// CHECK: urem
// CHECK: llvm.kstr.barrier
// CHECK: ret
kernel void after_barrier(global int *out, uint n) {
  uint i = get_global_id(0);
  out[(i + 1) % n] = 1;
  barrier(CLK_GLOBAL_MEM_FENCE);
  out[(i + 3) % (uint)get_global_size(0)] += 3;
}
