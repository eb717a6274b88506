// Image functions are lowered to three intrinsics. An operand describes the image.
// RUN: front-end -lower %s | FileCheck %s

constant sampler_t nearest =
    CLK_NORMALIZED_COORDS_TRUE | CLK_ADDRESS_REPEAT | CLK_FILTER_NEAREST;

kernel void images(read_only image2d_t in, write_only image2d_array_t out,
                   read_write image1d_buffer_t both, image2d_depth_t depth,
                   sampler_t s, global float4 *f, global int4 *i) {
  f[0] = read_imagef(in, nearest, (float2)(1, 2));
  // CHECK: call <4 x float> @llvm.kgpu.opencl.image.load.{{.*}}(i8 addrspace(1)* %{{.*}}, <2 x float> %{{.*}}, i32 11, <2 x i32> <i32 6, i32 65>, <1 x float> zeroinitializer, <1 x float> zeroinitializer)
  i[0] = read_imagei(in, s, (int2)(1, 2));
  // CHECK: [[SAMPLER:%.*]] = ptrtoint %opencl.sampler_t addrspace(2)* %{{.*}} to i32
  // CHECK: call <4 x i32> @llvm.kgpu.opencl.image.load.{{.*}}, i32 [[SAMPLER]], <2 x i32> <i32 6, i32 66>,
  f[1] = read_imagef(both, 7);
  // CHECK: call <4 x float> @llvm.kgpu.opencl.image.load.{{.*}}, <1 x i32> <i32 7>, i32 0, <2 x i32> <i32 3, i32 129>,
  f[2].x = read_imagef(depth, s, (float2)0);
  // CHECK: [[DEPTH:%.*]] = call <1 x float> @llvm.kgpu.opencl.image.load.{{.*}}<2 x i32> <i32 15, i32 65>,
  // CHECK: extractelement <1 x float> [[DEPTH]], i64 0

  write_imagei(out, (int4)(1, 2, 3, 0), i[1]);
  // CHECK: call void @llvm.kgpu.image.store.{{.*}}, <4 x i32> %{{.*}}, i32 0, <4 x i32> %{{.*}}, <2 x i32> <i32 7, i32 130>, i32 -1, i32 0)
  i[2].xy = get_image_dim(out);
  // CHECK: call <2 x i32> @llvm.kgpu.image.query.{{.*}}, <2 x i32> <i32 7, i32 130>, i32 4, i32 -1, i32 0)
  i[2].z = get_image_width(in);
  // CHECK: call <1 x i32> @llvm.kgpu.image.query.{{.*}}, <2 x i32> <i32 6, i32 66>, i32 1, i32 -1, i32 0)
}
// CHECK: !{!"kernel_sampler_usage", i32 2}
