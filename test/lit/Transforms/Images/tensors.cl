// Where tensors have two dimensions, the layers lie below each other: the
// height, which the runtime writes down, says where the next ones begin.
// RUN: kclc %s --chip k660v1 -cl-std=CL2.0 --print=report | FileCheck %s
// RUN: kclc %s --chip k660v1 -cl-std=CL2.0 --print=report -O0 | FileCheck %s

#pragma OPENCL EXTENSION cl_kstr_tensor : enable

kernel void layers(read_only kstr_tensor_t t, global float *out) {
  const int i = get_global_id(0);
  out[i] = kstr_read_tensorf(t, (int4)(0, 1, i, 0));
}
// CHECK: Const Register for Tensor Height": "[[HEIGHT:c[0-9]+\.[xyzw]]]"
// CHECK: add.s {{r[0-9.xyzw]+}}, [[HEIGHT]], 3;
// CHECK: isam (f32)
