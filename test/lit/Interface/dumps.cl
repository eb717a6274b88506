// Dumps of passes say what the numbers of texture calls mean.
// RUN: kclc --link --print=nothing '--link-options=-llvm -print-after=LowerHighLevelIntrinsics' %s 2>&1 | FileCheck %s
// RUN: kclc --link --print=nothing '--link-options=-llvm -print-after=LowerHighLevelIntrinsics -print-module-scope' %s 2>&1 | FileCheck %s
// CHECK: @llvm.kgpu.fsample.{{.+}} ; Bindless Tex2D

kernel void read(read_only image2d_t i, sampler_t s, global float4 *p) {
  *p = read_imagef(i, s, (float2)(0.1f, 0.5f));
}
