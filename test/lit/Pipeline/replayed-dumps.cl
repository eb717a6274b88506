// RUN: kclc --print=nothing '--link-options=-llvm -print-after=kgpu-first-registers -print-module-scope' %s 2>&1 | sed 1d > %t.ll
// RUN: FileCheck --check-prefix=BEFORE %s < %t.ll
// RUN: kclc --print=nothing '--link-options=-llvm -print-after=instcombine' %s 2>&1 | FileCheck %s
// RUN: kclc-opt -chip=k720v1 -run=instcombine %t.ll | FileCheck %s
// RUN: kclc-llc -chip=k720v1 -run-pass=instcombine %t.ll | FileCheck %s

// What the library shows between two passes becomes the same in the tools: they
// compute constants as the GPU does, which has no denormal numbers.
kernel void sum(global float *out) {
  float least = 1.4e-45f;
  *out = least + least;
}
// BEFORE: fadd float 0x36A0000000000000, 0x36A0000000000000
// CHECK: store float 0.000000e+00
