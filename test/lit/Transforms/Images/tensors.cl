// RUN: kclc %s --chip k660v1 -cl-std=CL2.0 --print=report | FileCheck %s
// RUN: kclc %s --chip k660v1 -cl-std=CL2.0 --print=report -O0 | FileCheck %s

#pragma OPENCL EXTENSION cl_kstr_tensor : enable

// If tensors have two dimensions, their layers are below each other: the offset of the next one is
// the height, which the runtime writes to a constant register.
kernel void layers(read_only kstr_tensor_t t, global float *out) {
  const int i = get_global_id(0);
  out[i] = kstr_read_tensorf(t, (int4)(0, 1, i, 0));
}
// CHECK: Const Register for Tensor Height": "[[HEIGHT:c[0-9]+\.[xyzw]]]"

// A second view of each tensor has texels of four values.
kernel void views(read_only kstr_tensor_t from, write_only kstr_tensor_t to) {
  kstr_write_tensorf(to, (int4)0, kstr_read_tensorf(from, (int4)0));
  kstr_write_tensor4f(to, (int4)0, kstr_read_tensor4f(from, (int4)0));
}

// Blocks get separate parameters for the tensors that they capture.
kernel void later(read_only kstr_tensor_t t, global float *out) {
  enqueue_kernel(get_default_queue(), 0, ndrange_1D(8), ^{
    const int i = get_global_id(0);
    out[i] = kstr_read_tensorf(t, (int4)(0, 1, i, 0));
  });
}
// CHECK: "Name": "__later_block_invoke_kernel"
// CHECK: Const Register for Tensor Height": "c

// CHECK: add.s {{r[0-9.xyzw]+}}, [[HEIGHT]], 3;
// CHECK: isam (f32)(xooo){{.*}}, t#0;
// CHECK: end;
// CHECK-DAG: isam (f32)(xooo){{.*}}, t#0;
// CHECK-DAG: isam (f32)(xyzw){{.*}}, t#1;
// CHECK-DAG: stib.f32{{.*}}, 0;
// CHECK-DAG: stib.f32{{.*}}, 1;
