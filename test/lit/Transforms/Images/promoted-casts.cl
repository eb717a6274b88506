// A buffer that is read as a texture, whose address the optimiser casts by a getelementptr.
// RUN: kclc --link --print=report '--link-options= -run-prelink-opt-pass -llvm -enable-pointer-to-image' %s | FileCheck %s

// CHECK:      "Name": "vectors"
// CHECK:      "Channel Order for promoted buffer": "CL_RGBA"
// CHECK-NEXT: "Channel Data Type for promoted buffer": "CL_UNSIGNED_INT8"
kernel void k(global float *sums, global const float *numbers, global const uchar4 *vectors) {
  int i = get_global_id(0);
  sums[i] = numbers[i] + vectors[i].x;
}
