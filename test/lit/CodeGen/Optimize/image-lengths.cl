// RUN: kclc --link --chip=k810v1 -cl-std=CL2.0 --print=report %s | FileCheck %s
// RUN: kclc --link --chip=k810v1 -cl-std=CL2.0 --print=report '--link-options=-llvm -enable-dche=11' %s | FileCheck %s --check-prefix=OFF

// A read of a writable image returns only the components that are used.
// CHECK: ldib.u32.2d.typed.unpacked.2.
// CHECK: ldib.u32.2d.typed.unpacked.1.
// OFF-COUNT-2: ldib.u32.2d.typed.unpacked.4.
kernel void lengths(global uint *out, read_write image2d_t image) {
  const int i = get_global_id(0);
  const uint green = read_imageui(image, (int2)(i, 0)).y;
  out[i] = green + read_imageui(image, (int2)(i + green, 1)).x;
}
