// One sample loads four adjacent words of a buffer that is read as a texture.
// RUN: kclc --link --print=report '--link-options= -run-prelink-opt-pass -llvm -enable-pointer-to-image' %s | FileCheck %s

// CHECK:     isam.v{{.*}}(xyzw)
// CHECK-NOT: isam.
kernel void k(global const float *in, global float *out) {
  int i = get_global_id(0);
  out[i] = in[4 * i] + 2 * in[4 * i + 1] + 4 * in[4 * i + 2] + 8 * in[4 * i + 3];
}
