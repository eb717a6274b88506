// Lists the image reads in loops that remain. Linking updates these lists.
// RUN: kclc -cl-std=CL2.0 -kstr-unroll-threshold=0 --print=ir --output=%t %s | FileCheck %s
// RUN: kclc --link --print=log '--link-options= -run-prelink-opt-pass -kstr-unroll-threshold=0 -llvm -print-after=kgpu-image-read-counts -print-module-scope' %t 2>&1 | FileCheck %s

// Two reads in each iteration of one loop; in the other one, a hundred in an inner
// loop that could be unrolled.
// CHECK: !kgpu.tex.sam.in.loop = !{![[TWO:[0-9]+]], ![[HUNDRED:[0-9]+]]}
// CHECK: !kgpu.tex.sam.in.loop.unroll.if.possible = !{![[NONE:[0-9]+]], ![[NONE]]}
// CHECK: !kgpu.tex.sam.in.loop.if.not.unroll = !{![[TWO]], ![[ONE:[0-9]+]]}
// CHECK: ![[TWO]] = !{i32 2}
// CHECK: ![[HUNDRED]] = !{i32 100}
// CHECK: ![[NONE]] = !{i32 0}
// CHECK: ![[ONE]] = !{i32 1}
kernel void blur(read_only image2d_t image, global float4 *to, int n) {
  float4 sum = 0;
  for (int i = 0; i < n; ++i)
    sum += read_imagef(image, (int2)(i, 0)) * read_imagef(image, (int2)(0, i));
  to[0] = sum;
}

kernel void rows(read_only image2d_t image, global float4 *to, int n) {
  float4 sum = 0;
  for (int i = 0; i < n; ++i)
    for (int k = 0; k < 100; ++k)
      sum = sum * sum + read_imagef(image, (int2)(i, k));
  to[0] = sum;
}
