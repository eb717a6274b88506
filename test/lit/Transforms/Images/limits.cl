// Reports kernels that need more slots for images or samplers than the chip has.
// RUN: not kclc %s -cl-std=CL3.0 --link 2>&1 | FileCheck %s

#define EIGHT(M, N) M(N##0) M(N##1) M(N##2) M(N##3) M(N##4) M(N##5) M(N##6) M(N##7)
#define SAMPLER(N) , sampler_t s##N
#define IMAGES(N) , write_only image2d_array_t N##0, write_only image2d_t N##1, \
                    write_only image2d_t N##2, write_only image2d_t N##3

kernel void samplers(read_only image2d_t in, global float4 *out
                     EIGHT(SAMPLER, 1) EIGHT(SAMPLER, 2)) {
  out[0] = read_imagef(in, s10, (int2)0);
  out[1] = read_imagef(in, CLK_ADDRESS_CLAMP | CLK_FILTER_NEAREST, (int2)0);
}
// CHECK: error: Kernel 'samplers' has 17 samplers, but there is only room for 16

kernel void images(write_only image2d_t one EIGHT(IMAGES, a) EIGHT(IMAGES, b)) {
  write_imagef(one, (int2)0, 0);
}
// CHECK: error: Kernel 'images' has 65 images that it writes, but there is only room for 64
