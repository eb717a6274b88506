// Filters and block matching: the slots of both images and of the sampler. If images are bindless,
// A1 contains the slots for which the instruction has no space.
// RUN: kclc --chip=k640v1 -cl-std=CL2.0 --link --print=code %s | FileCheck %s --check-prefix=BOUND
// RUN: kclc --chip=d220v1 -cl-std=CL2.0 --link --print=code %s | FileCheck %s
#pragma OPENCL EXTENSION cl_khr_fp16 : enable
#define PARAMETERS                                                                                                     \
  read_only image2d_t other, sampler_t unused, read_only kstr_weight_image_t weights, sampler_t s,                     \
      read_only image2d_t picture, read_only image2d_t reference, global float4 *out, float2 at, float2 size

// BOUND: img.hof (f32)(xyzw){{.*}}, wt#1, s#1, t#2;
// CHECK: mova1 a1, h(392);
// CHECK: img_bindless.hof.s2en.mode7.base0 (f32)(xyzw){{.*}}, 4;
kernel void convolve(PARAMETERS) { *out = kstr_convolve_imagef(picture, s, at, weights); }

// BOUND: img.pcmn.s34 (f32)(xyzw){{.*}}, s#1, t#2;
// CHECK: img_bindless.pcmn.s2en.mode6.base0 (f32)(xyzw){{.*}}, 65;
kernel void average(PARAMETERS) { *out = kstr_box_filter_imagef(picture, s, at, size); }

// BOUND: img.ssd.s34 (f32)(xyzw){{.*}}, wt#3, s#1, t#2;
// CHECK: mova1 a1, h(648);
// CHECK: img_bindless.ssd.s2en.mode7.base0 (f32)(xyzw){{.*}}, 4;
kernel void match(PARAMETERS) {
  *out = kstr_block_match_ssdf(picture, s, at, (uint2)8, reference, (uint2)(2, 3));
}

// The slots are in consecutive half registers, as are the offset and the weights in full ones.
// CHECK: mov.s16s16 [[SLOTS:hr.*]], h(4);
// CHECK: samMul.s2en.mode0 (f32)(xyzw){{.*}}, [[SLOTS]];
kernel void convolve_square(PARAMETERS) { *out = kstr_conv2x2(picture, s, at, (short2)(1, 2), (half4)(1, 2, 3, 4)); }
