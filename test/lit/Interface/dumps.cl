// Dumps of passes explain the attribute words of texture calls.
// RUN: kclc --link --print=nothing '--link-options=-llvm -print-after=LowerHighLevelIntrinsics' %s 2>&1 | FileCheck %s
// RUN: kclc --link --print=nothing '--link-options=-llvm -print-after=LowerHighLevelIntrinsics -print-module-scope' %s 2>&1 | FileCheck %s
// CHECK: @llvm.kgpu.fsample.{{.+}} ; Bindless Tex2D

// They also mark where most registers are in use, before and after register allocation.
// RUN: kclc --link --print=nothing '--link-options=-llvm -print-after=machine-scheduler,kgpu-post-latency' %s 2>&1 | FileCheck %s --check-prefix=MOST
// MOST:      ; Most registers are in use here: 17 of 32 bits, 0 of 16{{$}}
// MOST-NEXT: %{{.+}} = FLDGA32
// MOST:      ; Most registers are in use here: 17 of 32 bits, 0 of 16, up to $r4_3
// MOST-NEXT: $r{{.+}} = FLDGA32

kernel void read(read_only image2d_t i, sampler_t s, global float4 *p) {
  *p = read_imagef(i, s, (float2)(0.1f, 0.5f));
}

kernel void turn(global float16 *p) {
  float16 x = p[get_global_id(0)];
  p[get_global_id(0)] = x.s0123456789abcdef + x.sfedcba9876543210;
}
